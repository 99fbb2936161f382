import express, { type ErrorRequestHandler, type RequestHandler } from "express";
import { classifyAiBridgePublicError } from "../../model/ai-bridge/error-classification.ts";
import { AI_BRIDGE_IMPORT_LIMITS } from "../../model/ai-bridge/limits.ts";

const { maxRouteBodyBytes } = AI_BRIDGE_IMPORT_LIMITS;

/** A request without a JSON body reaches its route with an empty object. */
export const readAiBridgeBody: RequestHandler[] = [
  express.json({ limit: maxRouteBodyBytes }),
  (request, _response, next) => {
    request.body ??= {};
    next();
  },
];

/** Answers the AI bridge's unreadable bodies in the form that its page part understands; other errors go on. */
export const answerAiBridgeBodyErrors: ErrorRequestHandler = (error, request, response, next) => {
  const answer = request.path.toLowerCase().startsWith("/api/ai-bridge/") && BODY_ERRORS.get(error?.type);
  if (!answer) {
    next(error);
    return;
  }
  const { status, ...record } = answer;
  response.status(status).json({ ok: false, error: { ...record, ...classifyAiBridgePublicError(record.code) } });
};

/** By the names that the body reader gives to its errors. */
const BODY_ERRORS = new Map([
  [
    "entity.too.large",
    {
      status: 413,
      code: "AI_BRIDGE_REQUEST_TOO_LARGE",
      message: "AI Bridge request превышает допустимый размер.",
      details: { maxBytes: maxRouteBodyBytes },
    },
  ],
  [
    "entity.parse.failed",
    {
      status: 400,
      code: "AI_BRIDGE_REQUEST_INVALID",
      message: "Request body должен быть корректным JSON-объектом.",
      details: null,
    },
  ],
]);
