/*
 * Feeds loosely shaped notes to normalizeCardNote and checks what is kept, repaired or dropped,
 * then does the same around the size limits. The given notes are untyped on purpose, since the
 * functions must cope with whatever they are handed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getCardNoteText, getExceededNoteLimits, isCardNoteEmpty, normalizeCardNote } from "../../model/card-note.ts";

const plain = { bold: false, italic: false, underline: false, size: "normal" };
const paragraph = (...runs: unknown[]) => ({ type: "paragraph", runs });
const note = (...blocks: unknown[]) => ({ version: 1, blocks });
const repeat = <Item>(count: number, make: (index: number) => Item) => Array.from({ length: count }, (_, i) => make(i));

test("a note is brought into its stored form", () => {
  // The equal styles of "a" and "b" merge into one run "ab". Unknown members, the heading, the
  // empty run and the list without items are dropped, and "huge" and the text "true" fall back to
  // the plain style.
  const given = note(
    paragraph({ text: "a", bold: true }, { text: "b", bold: true, color: "red" }, { text: "", italic: true }, 5),
    { type: "heading", runs: [{ text: "lost" }] },
    { type: "ordered-list", items: [[{ text: "x\r\ny\rz", bold: "true", size: "huge" }], []] },
    { type: "ordered-list", items: [] },
    paragraph({ text: "c" }, { text: "d", size: "large" }),
  );
  assert.deepEqual(normalizeCardNote(given), {
    version: 1,
    blocks: [
      paragraph({ ...plain, text: "ab", bold: true }),
      { type: "ordered-list", items: [[{ ...plain, text: "x\ny\nz" }], []] },
      paragraph({ ...plain, text: "c" }, { ...plain, text: "d", size: "large" }),
    ],
  });
  // Runs are joined directly, blocks and items by a line break. The empty item therefore gives the
  // blank line before "cd".
  assert.equal(getCardNoteText(given), "ab\nx\ny\nz\n\ncd");
  for (const nothing of [undefined, null, [], "text", note(paragraph({ text: " \n" }))])
    assert(isCardNoteEmpty(nothing));
});

test("what exceeds a limit is cut, and can be told beforehand", () => {
  // Neighbours differ in bold, so they can't merge and all 501 runs count.
  const alternating = repeat(501, (i) => ({ text: "x", bold: i % 2 === 0 }));
  const long = (length: number) => paragraph({ text: "я".repeat(length) });
  // A paragraph is measured by its characters, a list by its items.
  const sizes = (given: unknown) =>
    normalizeCardNote(given).blocks.map((block) =>
      block.type === "paragraph" ? block.runs.reduce((sum, run) => sum + run.text.length, 0) : block.items.length,
    );
  const items = repeat(101, () => [{ text: "x" }]);
  // Rows hold the note, the sizes that remain and the limits exceeded. Characters are counted over
  // the whole note: of three paragraphs of 15000, the first stays, the second is cut to 5000 and
  // the third goes. An emoji takes two units, so after 19999 characters it is dropped whole
  // instead of split, and the text after it goes too. The last row sits exactly on two limits and
  // exceeds neither.
  const cases: [unknown, number[], string[]][] = [
    [note(long(15000), long(15000), long(15000)), [15000, 5000], ["characters"]],
    [note(long(19999), long(1)), [19999, 1], []],
    [note(long(20000), long(1)), [20000], ["characters"]],
    [note(paragraph({ text: `${"я".repeat(19999)}😀` }), long(1)), [19999], ["characters"]],
    [note(...repeat(101, () => long(1))), repeat(100, () => 1), ["blocks"]],
    [note({ type: "ordered-list", items }), [100], ["items"]],
    [note(paragraph(...alternating)), [500], ["runs"]],
    [note(paragraph(...alternating.slice(1)), { type: "ordered-list", items: items.slice(1) }), [500, 100], []],
  ];
  for (const [given, kept, exceeded] of cases) {
    assert.deepEqual(sizes(given), kept);
    assert.deepEqual(getExceededNoteLimits(given), exceeded);
    // Cutting once must be enough: a normalized note exceeds no limit.
    assert.deepEqual(getExceededNoteLimits(normalizeCardNote(given)), []);
  }
});
