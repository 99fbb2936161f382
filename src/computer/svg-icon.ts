/** Thousands of shapes take the page seconds to draw. */
const MAX_SIMPLE_BYTES = 32 * 1024;
/** Parts that draw others, which may do the same: nested, they take the page years. Blanks are those of XML. */
const DRAWS_OTHERS = /<(?:[^ \t\r\n<>/]+:)?(?:use|pattern|mask|clipPath|marker)[\s/>]/g;
/** Its steps may each draw the one before twice. Harmless is only `color-interpolation-filters`, which many shapes name. */
const FILTER = /filter(?!s)/i;
/** Ways to write something that a search for it doesn't find: encodings, entities, escapes, style sheets in pieces. */
const OBSCURE = /\0|\sencoding\s*=\s*["'](?!utf-8|UTF-8)|<!ENTITY|&#|\\|<(?:[^ \t\r\n<>/]+:)?style[^>]*>[^<]*<(?!\/)/;

/**
 * Whether an SVG icon is drawn at once, since a kilobyte can freeze the page that shows it. One part that draws others
 * is all that a simple icon needs, and it holds no further picture, which could hide more of them.
 */
export function isSimpleSvg(image: Buffer): boolean {
  const text = image.toString("utf8");
  return (
    image.length <= MAX_SIMPLE_BYTES &&
    (text.match(DRAWS_OTHERS) ?? []).length < 2 &&
    !FILTER.test(text) &&
    !OBSCURE.test(text) &&
    !/data:/i.test(text.replace(/\s/g, ""))
  );
}
