import type { EngineProjectSnapshot } from "@corvane/project-ops";

/**
 * The snapshot as JSON in UTF-8, to be stored with `CAST(? AS TEXT)`: the driver takes many times longer over a text of
 * this size. Each record is written out once and fills whole blocks, so that an edit leaves the rest of the text in its
 * place and SQLite writes only the pages that differ, not megabytes for each touch of a fader.
 */
export function snapshotJson(snapshot: EngineProjectSnapshot): Buffer {
  const { tracks, clips, automationLanes, ...rest } = snapshot;
  const pieces = [inBlocks(JSON.stringify(rest).slice(0, -1))];
  for (const [name, records] of Object.entries({ tracks, clips, automationLanes })) {
    if (!records) continue;
    pieces.push(Buffer.from(`,"${name}":[`));
    for (const [index, record] of records.entries()) {
      if (index > 0) pieces.push(COMMA);
      pieces.push(recordJson(record));
    }
    pieces.push(Buffer.from("]"));
  }
  return Buffer.concat([...pieces, Buffer.from("}")]);
}

const COMMA = Buffer.from(",");
const BLOCK_BYTES = 128;
const writtenRecords = new WeakMap<object, Buffer>();

function recordJson(record: object): Buffer {
  const written = writtenRecords.get(record);
  if (written) return written;
  const json = inBlocks(JSON.stringify(record));
  writtenRecords.set(record, json);
  return json;
}

function inBlocks(json: string): Buffer {
  const blocks = Buffer.alloc(Math.ceil(Buffer.byteLength(json) / BLOCK_BYTES) * BLOCK_BYTES, " ");
  blocks.write(json);
  return blocks;
}
