import { randomUUID } from "node:crypto";

const LONG_TEXT = 100;

/**
 * JSON in UTF-8, to be stored with `CAST(? AS TEXT)`. Its long texts are written apart, each once: an entry that changes
 * all clips names their notes up to seven times, and as one text of many megabytes it takes ten times as long.
 */
export function largeJson(value: object): Buffer {
  const texts = new Map<string, number>();
  const mark = randomUUID();
  const json = JSON.stringify(value, (_, member) => {
    if (typeof member !== "string" || member.length < LONG_TEXT) return member;
    const place = texts.get(member) ?? texts.size;
    texts.set(member, place);
    return `${mark} ${place}`;
  });
  const written = Array.from(texts.keys(), (text) => Buffer.from(JSON.stringify(text)));
  const pieces = json.split(new RegExp(`"${mark} (\\d+)"`));
  return Buffer.concat(pieces.map((piece, index) => (index % 2 ? written[Number(piece)]! : Buffer.from(piece))));
}
