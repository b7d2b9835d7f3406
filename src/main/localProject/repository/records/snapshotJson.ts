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
/** By the first record: snapshots share most of theirs. */
const writtenParts = new WeakMap<object, { readonly records: readonly object[]; readonly text: Buffer }>();

function writePart(records: readonly object[]): Buffer {
  const written = writtenParts.get(records[0]!);
  const isSame =
    written?.records.length === records.length && written.records.every((one, index) => one === records[index]);
  if (written && isSame) return written.text;
  const text = withRoom(JSON.stringify(records).slice(1, -1));
  writtenParts.set(records[0]!, { records, text });
  return text;
}

const BLOCK_BYTES = 1024;

function withRoom(json: string): Buffer {
  const blocks = Buffer.alloc(Math.ceil(Buffer.byteLength(json) / BLOCK_BYTES) * BLOCK_BYTES, " ");
  blocks.write(json);
  return blocks;
}
