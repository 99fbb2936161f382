/**
 * What a browser remembers for the page. The server has another port at each start, and a browser keeps a storage for each
 * port; cookies know no ports. So everything goes into both, and the cookie counts: what lies in the storage may be older,
 * from the last time that this port was used.
 */

export type KeyValueStore = Pick<Storage, "getItem" | "setItem" | "removeItem">;

const COOKIE_SECONDS = 10 * 365 * 24 * 60 * 60; // browsers make 400 days of it

/** Storage and cookies as one store; the browser may refuse each. */
export function createLastingStore(
  page: Pick<Window, "localStorage" | "document">,
  cookiePrefix: string,
): KeyValueStore {
  const nameOf = (key: string) => `${cookiePrefix}${encodeURIComponent(key)}`;

  function readCookie(key: string): string | null {
    const start = `${nameOf(key)}=`;
    const cookies = attempt(() => page.document.cookie) ?? "";
    const cookie = cookies.split("; ").find((text) => text.startsWith(start));
    return cookie === undefined ? null : attempt(() => decodeURIComponent(cookie.slice(start.length)));
  }

  function writeCookie(key: string, text: string, seconds: number): void {
    attempt(() => {
      page.document.cookie = `${nameOf(key)}=${encodeURIComponent(text)}; Path=/; Max-Age=${seconds}; SameSite=Strict`;
    });
  }

  return {
    getItem(key) {
      const cookie = readCookie(key);
      if (cookie !== null) return cookie;
      const stored = attempt(() => page.localStorage.getItem(key));
      if (stored !== null) writeCookie(key, stored, COOKIE_SECONDS);
      return stored;
    },
    setItem(key, text) {
      attempt(() => page.localStorage.setItem(key, text));
      writeCookie(key, text, COOKIE_SECONDS);
    },
    removeItem(key) {
      attempt(() => page.localStorage.removeItem(key));
      writeCookie(key, "", 0);
    },
  };
}

/** What the browser refuses is as good as absent. */
function attempt<Result>(action: () => Result): Result | null {
  try {
    return action();
  } catch {
    return null;
  }
}
