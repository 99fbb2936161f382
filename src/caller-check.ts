import type { Request, RequestHandler } from "express";
import type { ApiErrorEnvelope } from "../model/api.ts";
import { isApiPath } from "./api-path.ts";

/**
 * Only the page and local tools may call the API. Other sites in the user's browser reach this port too, from another
 * local port or under a name that they point to this computer; one of them could store a command link and run it.
 */
export const refuseForeignCallers: RequestHandler = (request, response, next) => {
  if (!isApiPath(request.path) || isOwnCaller(request)) {
    next();
    return;
  }
  const refusal: ApiErrorEnvelope = {
    ok: false,
    error: {
      code: "API_CALLER_FORBIDDEN",
      message: "API доступен только странице приложения и программам на этом компьютере.",
      details: null,
    },
  };
  response.status(403).json(refusal);
};

function isOwnCaller(request: Request): boolean {
  const { localPort } = request.socket;
  const ownOrigins = ["127.0.0.1", "localhost"].map((name) => new URL(`http://${name}:${localPort}`).origin);
  const host = request.get("host")?.toLowerCase();
  const origin = request.get("origin");
  const site = request.get("sec-fetch-site");
  return (
    ownOrigins.includes(`http://${host}`) &&
    (origin === undefined || ownOrigins.includes(origin)) &&
    (site === undefined || site === "same-origin" || site === "none")
  );
}
