import type { EngineProjectSnapshot } from "@corvane/project-ops";

/**
 * The snapshot as JSON in UTF-8, to be stored with `CAST(? AS TEXT)`: the driver takes many times longer over a text of
 * this size. It consists of parts with some room at their end, so that most edits leave the rest of the text in its place
 * and SQLite writes only the pages that differ, not megabytes for each note.
 */
export function snapshotJson(snapshot: EngineProjectSnapshot): Buffer {
  const text = writtenSnapshots.get(snapshot) ?? writeSnapshot(snapshot);
  writtenSnapshots.set(snapshot, text);
  return text;
}

/** A working snapshot is written once more when it becomes the confirmed one. */
const writtenSnapshots = new WeakMap<EngineProjectSnapshot, Buffer>();

function writeSnapshot({ tracks, clips, automationLanes, ...rest }: EngineProjectSnapshot): Buffer {
  forgetUnusedParts();
  const parts = [withRoom(JSON.stringify(rest).slice(0, -1))];
  for (const [name, records] of Object.entries({ tracks, clips, automationLanes })) {
    if (!records) continue;
    parts.push(Buffer.from(`,"${name}":[`));
    for (let start = 0; start < records.length; start += RECORDS_PER_PART) {
      if (start > 0) parts.push(COMMA);
      parts.push(writePart(records.slice(start, start + RECORDS_PER_PART)));
    }
    parts.push(Buffer.from("]"));
  }
  return Buffer.concat([...parts, Buffer.from("}")]);
}

const COMMA = Buffer.from(",");
const RECORDS_PER_PART = 16;

interface WrittenPart {
  readonly records: readonly object[];
  readonly text: Buffer;
}

/** By the first record: snapshots share most of theirs. */
let writtenParts = new WeakMap<object, WrittenPart>();
/** What is needed again comes from here to the others. */
let olderParts = writtenParts;
let changesSinceForgetting = 0;
const CHANGES_BETWEEN_FORGETTING = 4;

/** Undo holds the records of hundreds of edits. With each, the text of its whole part would stay. */
function forgetUnusedParts(): void {
  if (changesSinceForgetting < CHANGES_BETWEEN_FORGETTING) return;
  olderParts = writtenParts;
  writtenParts = new WeakMap();
  changesSinceForgetting = 0;
}

function writePart(records: readonly object[]): Buffer {
  const [first] = records as [object];
  const known = writtenParts.get(first) ?? olderParts.get(first);
  const isSame =
    known?.records.length === records.length && known.records.every((one, index) => one === records[index]);
  const part = known && isSame ? known : { records, text: withRoom(JSON.stringify(records).slice(1, -1)) };
  if (part !== known) changesSinceForgetting += 1;
  writtenParts.set(first, part);
  return part.text;
}

const BLOCK_BYTES = 1024;

function withRoom(json: string): Buffer {
  const blocks = Buffer.alloc(Math.ceil(Buffer.byteLength(json) / BLOCK_BYTES) * BLOCK_BYTES, " ");
  blocks.write(json);
  return blocks;
}
