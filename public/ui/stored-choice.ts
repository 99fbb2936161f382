/**
 * What the user chose for the look of the page. The desktop process serves the page on another port each time, and a
 * browser keeps a separate storage for each; cookies know no ports, so a copy there survives.
 */

const COOKIE_SECONDS = 400 * 24 * 60 * 60; // browsers keep none for longer

export function readStoredChoice(key: string): string | null {
  const stored = readStorage(key);
  if (stored !== null) return stored;
  const copy = document.cookie.split("; ").find((cookie) => cookie.startsWith(`${key}=`));
  if (!copy) return null;
  const choice = copy.slice(key.length + 1);
  writeCookie(key, choice); // its time begins anew
  return choice;
}

export function storeChoice(key: string, choice: string): void {
  try {
    localStorage.setItem(key, choice);
  } catch {
    // The browser keeps no storage for this page; perhaps the cookie stays.
  }
  writeCookie(key, choice);
}

function readStorage(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function writeCookie(key: string, choice: string): void {
  // biome-ignore lint/suspicious/noDocumentCookie: the head's script needs the answer before the page is drawn.
  document.cookie = `${key}=${choice}; path=/; max-age=${COOKIE_SECONDS}; samesite=strict`;
}
