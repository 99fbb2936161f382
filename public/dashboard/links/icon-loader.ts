/**
 * Icons come through the local server, which may have to ask their sites. A browser opens only a few connections to a
 * server: if icons took them all, a save would wait for sites that don't answer.
 */

const AT_ONCE = 3;
const PATIENCE_MS = 3000;
/** A few kilobytes can hold a picture that takes the page a minute and gigabytes to draw. Its size is known before that. */
const LARGEST_SIDE = 1024;

const outcomes = new Map<string, boolean>();
const loads = new Map<string, Promise<boolean>>();
const waiting: (() => void)[] = [];
let freePlaces = AT_ONCE;

/** Whether the address gives an image; undefined when that is not known yet. */
export function hasIcon(address: string): boolean | undefined {
  return outcomes.get(address);
}

/** Tells whether an image came; the browser then shows it at once wherever it is used. */
export function loadIcon(address: string): Promise<boolean> {
  const load = loads.get(address) ?? inTurn(() => tryImage(address)).finally(() => loads.delete(address));
  loads.set(address, load);
  return load;
}

async function inTurn<Result>(action: () => Promise<Result>): Promise<Result> {
  if (freePlaces > 0) freePlaces -= 1;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await action();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else freePlaces += 1;
  }
}

function tryImage(address: string): Promise<boolean> {
  const image = new Image();
  return new Promise((resolve) => {
    const settle = (isThere: boolean) => {
      outcomes.set(address, isThere);
      resolve(isThere);
    };
    image.onload = () => settle(Math.max(image.naturalWidth, image.naturalHeight) <= LARGEST_SIDE);
    image.onerror = () => settle(false);
    image.src = address;
    setTimeout(() => {
      // The server goes on, so the next drawing may find the icon there.
      if (!outcomes.has(address)) image.removeAttribute("src");
      resolve(false);
    }, PATIENCE_MS);
  });
}
