/**
 * What the user chose for the look of the page. The desktop process serves the page on another port each time, and a
 * browser keeps a separate storage for each; cookies know no ports. So a choice goes into both, and the cookie counts:
 * what lies in the storage may be older, from the last time that this port was used.
 */

const COOKIE_SECONDS = 400 * 24 * 60 * 60; // browsers keep none for longer

export function readStoredChoice(key: string): string | null {
  const cookie = document.cookie.split("; ").find((text) => text.startsWith(`${key}=`));
  const choice = cookie?.slice(key.length + 1) ?? readStorage(key);
  if (choice !== null) writeCookie(key, choice); // its time begins anew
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
