import { TOURS } from "../../public/onboarding/catalogue/catalogue.ts";
import { COOKIE_PREFIX, STORAGE_KEY } from "../../public/onboarding/progress.ts";

/** Lets a browser open the page as one that has seen all tours. */
export function createProgressCookie() {
  const tours = Object.fromEntries(TOURS.map(({ screenId, version }) => [screenId, { version, status: "completed" }]));
  return {
    name: `${COOKIE_PREFIX}${STORAGE_KEY}`,
    value: encodeURIComponent(JSON.stringify({ schemaVersion: 1, tours })),
    domain: "127.0.0.1",
    path: "/",
    expires: -1,
    httpOnly: false,
    secure: false,
    sameSite: "Strict" as const,
  };
}
