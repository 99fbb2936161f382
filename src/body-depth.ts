import type { RequestHandler } from "express";

/** Levels of lists and objects within each other. Some thousands could be read, but neither stored nor answered. */
const MAX_NESTING = 1000;

/** Answers a body that is nested too deep as one that is no JSON. */
export const refuseDeepBody: RequestHandler = (request, _response, next) => {
  if (!isNestedDeeper(request.body, MAX_NESTING)) {
    next();
    return;
  }
  // By this type the body reader names its own refusals, which have an answer already.
  next(Object.assign(new Error("The body is nested too deep."), { status: 400, type: "entity.parse.failed" }));
};

function isNestedDeeper(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isNestedDeeper(member, levels - 1));
}
