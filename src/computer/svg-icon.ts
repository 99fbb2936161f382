/**
 * An icon can come from anywhere, and a kilobyte of SVG can freeze the page that shows it. A small picture of filled shapes
 * can't, so nothing else is drawn. Where an icon has strokes or effects, the next source mostly has a PNG.
 */

const MAX_BYTES = 16 * 1024;

/** In any other form these can take seconds: rules that look for outer elements, and shapes that clip together. */
const STYLE_SHEET = /<style(?: type="text\/css")?>((?:\s*\.[\w-]+(?:,\s*\.[\w-]+)*\s*\{[^{}<"]*\})*)\s*<\/style>/g;
const CLIP_PATH = /<clipPath([^<]*<[^<]*)<\/clipPath>/g;
const CLIPPED = /\s(?:clip-path|mask)=/;

/** What may follow a "<". Elements with a prefix are notes of drawing programs. */
const HEAD_OR_COMMENT =
  /^(?:\?xml version="1.0"(?: encoding="utf-8")?(?: standalone="\w+")?\s*\?>|!DOCTYPE\s|!--.*-->)/is;
const TAG = /^\/?([\w:-]+)((?:\s+[\w:-]+="[^"&]*")*)\s*\/?>/;
const ELEMENT =
  /^(?:svg|g|defs|path|rect|circle|ellipse|line|polyline|polygon|linearGradient|radialGradient|stop|mask|title|desc|metadata|(?!svg:).+:.+)$/;
const ATTRIBUTES = [
  /^(?!stroke=)[\w-]+="[\w\s#.,%+-]*"$/, // words, colours and numbers
  /^stroke="none"$/,
  /^(?:fill|stop-color|transform|gradientTransform)="[\w\s#.,%()+-]*"$/,
  /^(?:clip-path|mask)="url\(#[\w-]+\)"$/,
  /^xmlns(?::svg)?="[^"]*"$/,
  /^[\w-]+:[\w-]+="[^"]*(?<!\/svg|\/xhtml)"$/, // no other prefix may stand for what browsers draw
];
const STYLE_PARTS = [
  /^(?:fill|stop-|stroke-|color|opacity|clip-rule|display|overflow|enable-background|mask-type)[\w-]*:[\w\s#.,%()-]*$/,
  /^[\w-]+:\s*(?:none|normal|auto)$/,
  /^[\w\s.,-]*$/, // the classes of a rule
];

export function isSimpleSvg(image: Buffer): boolean {
  if (image.length > MAX_BYTES) return false;
  // In their plain form both are judged like any group.
  const text = image.toString("utf8").replace(STYLE_SHEET, '<g style="$1"/>').replace(CLIP_PATH, "<g$1</g>");
  const isClippedTwice = text.split(CLIPPED).length > 2; // one could clip the other, and so on
  return !isClippedTwice && text.split("<").slice(1).every(isPlain);
}

function isPlain(markup: string): boolean {
  const [, element, attributes = ""] = TAG.exec(markup) ?? [];
  if (element === undefined) return HEAD_OR_COMMENT.test(markup);
  const isPlainAttribute = ([attribute = "", name, value = ""]: string[]) =>
    name === "style" ? isPlainStyle(value) : ATTRIBUTES.some((form) => form.test(attribute));
  return ELEMENT.test(element) && [...attributes.matchAll(/([\w:-]+)="([^"]*)"/g)].every(isPlainAttribute);
}

function isPlainStyle(style: string): boolean {
  return style.split(/[{};]/).every((part) => STYLE_PARTS.some((form) => form.test(part.trim())));
}
