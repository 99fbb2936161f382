/**
 * An icon can come from anywhere, and a kilobyte of SVG can freeze the page that shows it. Only what can't by its form is
 * drawn: a small picture of shapes and plain colours, in which little is drawn again and no stroke is enlarged.
 */

import { ownMember } from "../../model/json.ts";

const MAX_BYTES = 16 * 1024;
/** What is drawn again can hold others of the kind: each may double the work. */
const MAX_REPEATS = 4;
const REPEAT = /<use\s|\s(?:mask|clip-path)\s*=/g;

/** A stroke that gets thousands of pixels wide takes seconds. */
const STROKE = /\bstroke\s*[=:][\s"']*(?![\s"']|none)/;
const ENLARGED = /\stransform\s*=[^<>]*(?:scale|matrix|skew)|maskContentUnits|<svg.*<svg/s;

/** What follows a "<": the head of the file, a comment, an element's end, or its name and attributes. */
const MARKUP =
  /^(?:\?xml\s[^>]*>|!DOCTYPE[^[>]*>|!--(?:.*?-->|.*)|\/[\w:-]+\s*>|([\w:-]+)((?:\s+[\w:.-]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*\/?>)/s;
const ATTRIBUTE = /([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/** Elements with a prefix are notes of drawing programs, unless the prefix stands for what browsers draw. */
const ELEMENT =
  /^(?:svg|g|defs|path|rect|circle|ellipse|line|polyline|polygon|linearGradient|radialGradient|stop|clipPath|mask|use|style|title|desc|metadata|(?!svg:).+:.+)$/;
const DRAWN_PREFIX = /\sxmlns:(?!svg\b)[\w-]+\s*=\s*["'][^"']*(?:2000\/svg|xhtml)/;

/** What these attributes may hold; all others may hold anything. */
const FORMS: Readonly<Record<string, RegExp>> = {
  mask: /^url\(#[^()]*\)$/,
  "clip-path": /^url\(#[^()]*\)$/,
  href: /^#/,
  "xlink:href": /^#/,
  filter: /^none$/,
  "stroke-dasharray": /^none$/,
  "stroke-width": /^\d{0,2}(?:\.\d+)?(?:px)?$/,
};
/** A picture of less than ten units is enlarged more than others. */
const BOX = /^\s*[-\d.]+[\s,]+[-\d.]+(?:[\s,]+[1-9]\d[\d.]*(?:px)?){2}\s*$/;

/** Something else within a style sheet would hide what its two halves say together. */
const SPLIT_STYLE = /<style[^<]*<(?!\/)/;
/** What stands between the braces and semicolons of a style that only sets colours and the like. */
const STYLE_PARTS = [
  /^(?:fill|stroke(?!-dash|-width)|stop|color|clip-rule|opacity|display|overflow|visibility|isolation|enable-background|mask-type|\w+-rendering)[\w-]*\s*:[\w\s#.,%()-]+$/,
  /^stroke-width\s*:\s*\d{0,2}(?:\.\d+)?(?:px)?$/,
  /^[\w-]+\s*:\s*(?:none|normal|auto|0)$/,
  /^@media\s*\(prefers-color-scheme\s*:\s*\w+\s*\)$/,
  /^(?:[.#:]?[\w*-]+(?:[\s,]+|$))*$/,
];

export function isSimpleSvg(image: Buffer): boolean {
  const text = image.toString("utf8").replace(/<!\[CDATA\[|\]\]>/g, "");
  return (
    image.length <= MAX_BYTES &&
    (text.match(REPEAT) ?? []).length <= MAX_REPEATS &&
    !(STROKE.test(text) && ENLARGED.test(text)) &&
    !DRAWN_PREFIX.test(text) &&
    !SPLIT_STYLE.test(text) &&
    !text.includes("&#") &&
    text.split("<").slice(1).every(isPlain)
  );
}

function isPlain(part: string): boolean {
  const [markup, element, attributes = ""] = MARKUP.exec(part) ?? [];
  if (markup === undefined) return false;
  if (element === undefined) return true;

  const values = new Map<string, string>();
  for (const [, name = "", quoted, value = quoted ?? ""] of attributes.matchAll(ATTRIBUTE)) values.set(name, value);
  const box = values.get("viewBox") ?? `0 0 ${values.get("width") ?? 100} ${values.get("height") ?? 100}`;
  return (
    ELEMENT.test(element) &&
    (element !== "style" || isPlainStyle(part.slice(markup.length))) &&
    (element !== "svg" || BOX.test(box)) &&
    [...values].every(([name, value]) =>
      name === "style" ? isPlainStyle(value) : (ownMember(FORMS, name)?.test(value) ?? true),
    )
  );
}

function isPlainStyle(style: string): boolean {
  return style.split(/[{};]/).every((part) => STYLE_PARTS.some((form) => form.test(part.trim())));
}
