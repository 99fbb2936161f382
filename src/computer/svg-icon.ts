/** Thousands of shapes take the page seconds to draw. */
const MAX_SIMPLE_BYTES = 32 * 1024;
/** Whatever isn't a shape, a group or a gradient: style sheets, animations, and parts that draw others. */
const OTHER_PART =
  /<(?!\/?(?:svg|g|path|rect|circle|ellipse|line|polyline|polygon|defs|(?:linear|radial)Gradient|stop|title|desc)[\s/>]|\?xml\s|!--)/;
/** What freezes a page even so, and ways to write it that a search doesn't find. */
const SLOW = /dash|filter|&#|\\|\0/i;

/** Whether an SVG icon is drawn at once, since a kilobyte can freeze the page that shows it. */
export function isSimpleSvg(image: Buffer): boolean {
  const text = image.toString("utf8");
  return image.length <= MAX_SIMPLE_BYTES && !OTHER_PART.test(text) && !SLOW.test(text);
}
