import assert from "node:assert/strict";
import { test } from "node:test";
import { isSimpleSvg } from "../../../src/computer/svg-icon.ts";

const draw = (content: string, attributes = 'viewBox="0 0 24 24"') =>
  isSimpleSvg(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`));

test("icons are drawn as drawing programs write them", () => {
  const icons = {
    "Figma, clipped": `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" xmlns="http://www.w3.org/2000/svg">
<g clip-path="url(#clip0_1_2)">
<path fill-rule="evenodd" clip-rule="evenodd" d="M12 0C5.37 0 0 5.37 0 12H24Z" fill="#F24E1E"/>
</g>
<defs>
<clipPath id="clip0_1_2">
<rect width="24" height="24" fill="white" transform="translate(0 0.5)"/>
</clipPath>
</defs>
</svg>`,
    "Figma, masked": `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" xmlns="http://www.w3.org/2000/svg">
<mask id="mask0_1_2" style="mask-type:luminance" maskUnits="userSpaceOnUse" x="0" y="0" width="24" height="24">
<path d="M24 0H0V24H24V0Z" fill="white"/>
</mask>
<g mask="url(#mask0_1_2)">
<path d="M12 0C5.37 0 0 5.37 0 12H24Z" fill="url(#paint0_linear_1_2)"/>
</g>
<defs>
<linearGradient id="paint0_linear_1_2" x1="12" y1="0" x2="12" y2="24" gradientUnits="userSpaceOnUse">
<stop stop-color="#FF8A00"/>
<stop offset="1" stop-color="#E52E71" stop-opacity="0.5"/>
</linearGradient>
</defs>
</svg>`,
    Illustrator: `<?xml version="1.0" encoding="utf-8"?>
<!-- Generator: Adobe Illustrator 25.0.0, SVG Export Plug-In . SVG Version: 6.00 Build 0)  -->
<!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd">
<svg version="1.1" id="Layer_1" xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" x="0px" y="0px"
	 viewBox="0 0 24 24" style="enable-background:new 0 0 24 24;" xml:space="preserve">
<style type="text/css">
	.st0{fill:#E44D26;}
	.st1, .st2{fill-rule:evenodd;clip-rule:evenodd;fill:url(#SVGID_1_);}
</style>
<polygon class="st0" points="2,0 22,0 20.2,20.5 12,24 "/>
</svg>`,
    Inkscape: `<?xml version="1.0" encoding="UTF-8" standalone="no"?>
<!-- Created with Inkscape (http://www.inkscape.org/) -->

<svg
   width="48"
   viewBox="0 0 48 48"
   id="svg5"
   inkscape:version="1.2.2 (b0a8486541, 2022-12-01)"
   sodipodi:docname="знак.svg"
   xmlns:inkscape="http://www.inkscape.org/namespaces/inkscape"
   xmlns:sodipodi="http://sodipodi.sourceforge.net/DTD/sodipodi-0.dtd"
   xmlns="http://www.w3.org/2000/svg"
   xmlns:svg="http://www.w3.org/2000/svg"
   xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"
   xmlns:cc="http://creativecommons.org/ns#"
   xmlns:dc="http://purl.org/dc/elements/1.1/">
  <title id="title1">Мой знак</title>
  <sodipodi:namedview id="namedview7" pagecolor="#ffffff" inkscape:document-units="px" showgrid="false" />
  <defs id="defs2" />
  <metadata id="metadata5">
    <rdf:RDF>
      <cc:Work rdf:about="">
        <dc:type rdf:resource="http://purl.org/dc/dcmitype/StillImage" />
      </cc:Work>
    </rdf:RDF>
  </metadata>
  <g inkscape:label="Слой 1" inkscape:groupmode="layer" id="layer1" transform="matrix(1.25,0,0,-1.25,0,48)">
    <path
       style="display:inline;fill:#000000;fill-opacity:1;stroke:none;stroke-width:0.264583;-inkscape-stroke:none"
       d="m 0,0 h 9 v 9 z"
       id="path1" />
  </g>
</svg>`,
  };
  for (const [name, icon] of Object.entries(icons)) assert.ok(isSimpleSvg(Buffer.from(icon)), name);
});

// Each of these, with the rest of a kilobyte or ten, held Chromium for seconds or made the page crash.
test("an icon that could hold the page is refused, however it is written", () => {
  const dashed = ".a{stroke:red;stroke-dasharray:.001}";
  const icons = {
    nested:
      '<g id="a"><use href="#b"/><use href="#b"/></g><g id="b"><use href="#c"/><use href="#c"/></g><use href="#a"/>',
    patterned: '<pattern id="a"/>',
    "patterned under a prefix": '<svg:pattern xmlns:svg="http://www.w3.org/2000/svg"/>',
    blurred: '<g filter="blur(99px)"/>',
    "picture in it": '<image href="data:image/svg+xml,"/>',
    "picture as a mask": '<path constructor="" mask="url(data:image/svg+xml,)" a:mask="url(#a)"/>',
    dashed: '<path stroke="red" stroke-dasharray=".001"/>',
    "dashed by a style": '<path style="stroke:red; stroke-dasharray : .001"/>',
    "dashed by a reference": '<path style="s&#116;roke:red;stroke-dasharray:.001"/>',
    "dashed by rules": `<style>${dashed}</style>`,
    "dashed by later rules": `<style><title/>${dashed}</style>`,
    "dashed by rules behind a comment": `<style><!-- a -->${dashed}</style>`,
    "dashed by rules around a comment": "<style>.a{stroke-dasharray:.001;stroke<!-- a -->:red}</style>",
    "dashed by rules under a prefix": `<a:style xmlns:a="http://www.w3.org/1999/xhtml">${dashed}</a:style>`,
    "dashed by rules from elsewhere": '<style>@import "data:text/css,"</style>',
    counting: "<style>.a{counter-increment:a}</style>",
    "rules within rules": `<style>${".a{".repeat(5200)}</style>`,
    "searched for outer elements": `<style>${".b .a .c,".repeat(900)}.a{fill:red}</style>`,
    "clipped by two shapes": '<clipPath id="a"><path d="M0 0"/><path d="M0 0"/></clipPath>',
    "clipped by two shapes between comments":
      '<clipPath id="a"><!-- </clipPath> --><path d="M0 0"/><path d="M0 0"/><!-- <clipPath> --><g/></clipPath>',
    "stroke of a far curve": '<path stroke="red" d="M0 0C9e6 0 0 9e6 9 9"/>',
    "wide stroke": '<path stroke="red" stroke-width="1e7"/>',
    "enlarged stroke": '<g transform="scale(1e5)"><path stroke="red"/></g>',
    large: "<g/>".repeat(5000),
  };
  for (const [name, content] of Object.entries(icons)) assert.ok(!draw(content), name);
  assert.ok(!draw('<path stroke="red"/>', 'viewBox="0 0 .001 .001"'));
  const entity = `<!DOCTYPE svg [<!ENTITY a "<path stroke='red' stroke-dasharray='.001'/>">]>`;
  assert.ok(!isSimpleSvg(Buffer.from(`${entity}<svg viewBox="0 0 24 24">&a;</svg>`)));
});
