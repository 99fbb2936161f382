import assert from "node:assert/strict";
import path from "node:path";
import { checksumText } from "../../../src/storage/checksum.ts";
import { replaceDisk } from "../../../src/storage/disk.ts";
import {
  applyStep,
  createMemoryDisk,
  createNode,
  type DiskStep,
  type MemoryDisk,
  type MemoryFiles,
  type MemoryNode,
} from "./memory-disk.ts";

export interface PowerCutTrial<Confirmed> {
  /** Makes the files from before the change, all of them safely on the disk. */
  prepare(): void | Promise<void>;
  /** The change; it calls `confirm` wherever the user would be told that something is saved. */
  change(confirm: (what: Confirmed) => void): void | Promise<void>;
  /** What the program does when it starts again. */
  start(): void | Promise<void>;
  /** Raises unless the old or the new is there, whole, and nothing less than was confirmed last (null: nothing was). */
  check(confirmed: Confirmed | null): void | Promise<void>;
  /** False spares the cuts within the start that follows a cut: a long change has too many of them. */
  cutsAgain?: boolean;
}

/**
 * Kills the program and cuts the power at every step that a change makes on the disk, starts on each thing that can be
 * left, and lets the trial judge the result. The same happens once more at every step of that start.
 *
 * The trial runs on a disk in memory in place of the real one. So it reaches files only through the stores, with a data
 * folder of its choice such as "/data". A cut loses what a file system may lose: names that no flush of their folder
 * has made last (all, the latest, any single one, all but one), and the contents of the file just being written.
 */
export async function checkPowerCuts<Confirmed>(trial: PowerCutTrial<Confirmed>): Promise<void> {
  const disk = createMemoryDisk();
  await runOn(disk, () => trial.prepare());
  const before = new Map(disk.files);
  disk.steps.length = 0;
  const confirmations: { stepCount: number; what: Confirmed }[] = [];
  await runOn(disk, () => trial.change((what) => confirmations.push({ stepCount: disk.steps.length, what })));
  assert.ok(disk.steps.length > 0, "The change does not reach the disk.");

  const seen = new Set<string>();
  const startOn = async (remains: Remains, confirmed: Confirmed | null, mayCutAgain: boolean) => {
    const { files, safe, loose, loss } = remains;
    const state = `${JSON.stringify(confirmed)} ${mayCutAgain && loose.length} ${describeFiles(files)}`;
    if (seen.has(state)) return;
    seen.add(state);
    const restarted = createMemoryDisk(new Map(files));
    try {
      await runOn(restarted, async () => {
        await trial.start();
        await trial.check(confirmed);
      });
      if (!mayCutAgain) return;
      const steps = [...loose, ...restarted.steps];
      for (const again of cutPower(safe, steps, loose.length)) await startOn(again, confirmed, false);
    } catch (error) {
      throw new Error(`${loss}\n${error}`, { cause: error });
    }
  };
  for (const remains of cutPower(before, disk.steps)) {
    const confirmation = confirmations.findLast(({ stepCount }) => stepCount <= remains.stepCount);
    await startOn(remains, confirmation ? confirmation.what : null, trial.cutsAgain !== false);
  }
}

/** What the next start finds. */
interface Remains {
  files: MemoryFiles;
  /** What a power cut can't take any more, and the steps since then: there are some when only the program died. */
  safe: MemoryFiles;
  loose: DiskStep[];
  /** How many steps were taken before it. */
  stepCount: number;
  loss: string;
}

function* cutPower(before: MemoryFiles, steps: DiskStep[], firstCut = 0): Generator<Remains> {
  for (let stepCount = firstCut; stepCount <= steps.length; stepCount += 1) {
    const taken = steps.slice(0, stepCount);
    const loose = taken.filter((step, index) => step.kind !== "flush" && !isFlushed(step, taken.slice(index + 1)));
    const leave = (lost: DiskStep[], what: string): Remains => {
      const files = new Map(before);
      for (const step of taken) if (!lost.includes(step)) applyStep(files, step);
      const loss = `Power cut after ${describeStep(taken.at(-1))}; lost: ${what}.`;
      return { files, safe: files, loose: [], stepCount, loss };
    };

    const loss = `Killed after ${describeStep(taken.at(-1))}.`;
    yield { ...leave([], "nothing"), safe: before, loose: taken, loss };
    for (const [index, step] of loose.entries()) {
      yield leave(loose.slice(index), `${describeStep(step)} and all later names`);
      yield leave([step], describeStep(step));
      yield leave(
        loose.filter((other) => other !== step),
        `all names but ${describeStep(step)}`,
      );
    }

    const next = steps[stepCount];
    if (next?.kind !== "create" || !next.node.contents) continue;
    for (const [damage, contents] of Object.entries(tear(next.node.contents))) {
      for (const lost of [[], loose]) {
        const remains = leave(lost, `${lost.length} names, and ${path.basename(next.target)} is ${damage}`);
        applyStep(remains.files, { ...next, node: createNode(contents) });
        yield remains;
      }
    }
  }
}

function isFlushed(step: DiskStep, later: DiskStep[]): boolean {
  return later.some(({ kind, target }) => kind === "flush" && target === path.dirname(step.target));
}

function tear(contents: Buffer): Record<string, Buffer> {
  return {
    empty: Buffer.alloc(0),
    halved: contents.subarray(0, contents.length / 2),
    zeroed: Buffer.alloc(contents.length),
  };
}

async function runOn(disk: MemoryDisk, action: () => void | Promise<void>): Promise<void> {
  const restoreDisk = replaceDisk(disk);
  try {
    await action();
  } finally {
    restoreDisk();
  }
}

/** Equal for files that differ only in the times written in them: a start has nothing new to show there. */
function describeFiles(files: MemoryFiles): string {
  const names = [...files].map(([target, node]) => `${target} ${describeContents(node)}`);
  return names.sort().join("\n");
}

const descriptions = new WeakMap<MemoryNode, string>();

function describeContents(node: MemoryNode): string {
  let description = descriptions.get(node);
  if (description === undefined) {
    const text = node.contents?.toString("latin1").replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, "time");
    description = text === undefined ? "folder" : checksumText(text);
    descriptions.set(node, description);
  }
  return description;
}

function describeStep(step: DiskStep | undefined): string {
  if (!step) return "the beginning";
  return step.kind === "rename" ? `rename ${step.from} → ${path.basename(step.target)}` : `${step.kind} ${step.target}`;
}
