import assert from "node:assert/strict";
import { test } from "node:test";
import { isSimpleSvg } from "../../../src/computer/svg-icon.ts";

const draw = (content: string, attributes = 'viewBox="0 0 24 24"') =>
  isSimpleSvg(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`));

test("icons are drawn as drawing programs and sites write them", () => {
  const icons = {
    "with a clip path": `<g clip-path="url(#a)"><path d="M0 0h9z" fill="#F24E1E"/></g>
      <defs><clipPath id="a"><rect width="24" height="24" fill="white"/></clipPath></defs>`,
    "with a mask": `<defs><polygon id="a" points="0 0 9 9"></polygon></defs><mask id="b" style="mask-type:alpha">
      <use xlink:href="#a"></use></mask><use fill="#D8D8D8" xlink:href="#a"></use><path mask="url(#b)" d="M0,0"/>`,
    "with notes": `<!-- by @somebody --><title>Мой знак</title><sodipodi:namedview showgrid="false"/><metadata><rdf:RDF>
      <dc:type rdf:resource="http://purl.org/dc/dcmitype/StillImage"/></rdf:RDF></metadata>`,
    "with styles": `<style type="text/css"><![CDATA[ .a,.b{fill:url(#c);stroke-width:2px} ]]></style>
      <path style="fill:#000;stroke:#111;stroke-width:0.26;stroke-dasharray:none;display:inline" d="M0 0"/>`,
    "for a dark page": `<style>:root{color:#000}@media (prefers-color-scheme: dark) { :root { color: #fff; } }</style>`,
    traced: `<g transform="translate(0,24) scale(0.1,-0.1)" fill="#000" stroke="none"><path d="M3255 6994z"/></g>`,
  };
  for (const [name, content] of Object.entries(icons)) assert.ok(draw(content), name);
  const head = `<?xml version="1.0" encoding="UTF-8"?>
    <!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd">`;
  assert.ok(isSimpleSvg(Buffer.from(`${head}<svg width="48px" height="48px"><path d="M0 0"/></svg>`)));
});

// Each of these, with the rest of a kilobyte or ten, held Chromium for seconds.
test("an icon that could hold the page is refused, however it is written", () => {
  const dashed = "path{stroke-dasharray:.001}";
  const icons = {
    nested:
      '<g id="a"><use href="#b"/><use href="#b"/></g><g id="b"><use href="#c"/><use href="#c"/></g><use href="#a"/>',
    patterned: '<pattern id="a"/>',
    blurred: '<g filter="blur(99px)"/>',
    "picture in it": '<image href="data:image/svg+xml,"/>',
    "picture as a mask": '<path constructor="" mask="url(data:image/svg+xml,)" a:mask="url(#a)"/>',
    dashed: '<path stroke-dasharray=".001"/>',
    "dashed by a style": '<path style="fill:red; stroke-dasharray : .001"/>',
    "dashed by a reference": '<path style="stroke-&#100;asharray:.001"/>',
    "dashed by rules": `<style>${dashed}</style>`,
    "dashed by later rules": `<style><title/>${dashed}</style>`,
    "dashed by rules behind a comment": `<style><!-- a -->${dashed}</style>`,
    "dashed by rules around a comment": "<style>path{stroke-dasharray<!-- a -->:1}</style>",
    "dashed by rules under a prefix": `<a:style xmlns:a="http://www.w3.org/1999/xhtml">${dashed}</a:style>`,
    "dashed by rules from elsewhere": '<style>@import "data:text/css,"</style>',
    counting: "<style>g{counter-increment:a}</style>",
    "wide stroke": '<path stroke="red" stroke-width="1e7"/>',
    "enlarged stroke": '<g transform="scale(1e5)"><path stroke="red"/></g>',
    large: "<g/>".repeat(5000),
  };
  for (const [name, content] of Object.entries(icons)) assert.ok(!draw(content), name);
  assert.ok(!draw('<path stroke="red"/>', 'viewBox="0 0 .001 .001"'));
  const entity = `<!DOCTYPE svg [<!ENTITY a "<path stroke-dasharray='.001'/>">]>`;
  assert.ok(!isSimpleSvg(Buffer.from(`${entity}<svg viewBox="0 0 24 24">&a;</svg>`)));
});
