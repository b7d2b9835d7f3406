/*
 * Feeds chunks to a reader through a bare emitter and collects lines and protocol errors in one
 * list, so that their order is checked too.
 */
import { EventEmitter } from "node:events";
import { expect, it } from "vitest";
import { NdjsonLineReader, type NdjsonLineReaderOptions } from "./ndjsonLineReader.ts";

function read(chunks: (string | Uint8Array)[], options: Partial<NdjsonLineReaderOptions> = {}) {
  const stream = new EventEmitter();
  const heard: string[] = [];
  new NdjsonLineReader(stream, {
    onLine: (line) => heard.push(line),
    onProtocolError: (message) => heard.push(`! ${message}`),
    ...options,
  });
  for (const chunk of chunks) stream.emit("data", Buffer.from(chunk as string));
  return heard;
}

it("gives each line once and in order, however the stream is cut", () => {
  expect(read(['{"a":1}\r\n{"b":2}\n', '{"c"', ":", '3}\n  \n\n{"d":4}\nrest'])).toEqual([
    '{"a":1}',
    '{"b":2}',
    '{"c":3}',
    '{"d":4}',
  ]);
  // Seven chunks of one byte each: decoding them one by one would break both characters.
  const bytes = Buffer.from("é🎹\n");
  expect(read([...bytes].map((byte) => Uint8Array.of(byte)))).toEqual(["é🎹"]);
});

it("throws away what is too long and goes on with the next line", () => {
  const long = "x".repeat(262_144);
  // The third line has 262,146 bytes but passes, as its length is judged after trimming.
  expect(read([`${long}\n${long}x\n  ${long}\nnext\n`])).toEqual([
    long,
    "! Rejected NDJSON line exceeding 262144 bytes",
    long,
    "next",
  ]);
  // Six held bytes and three more make 9, over 8, so they are dropped before their line feed
  // comes; "tail" then arrives as a line.
  expect(read(["first\n123456", "789", "tail\nnext\n"], { maxLineBytes: 8 })).toEqual([
    "first",
    "! Discarded partial NDJSON buffer exceeding 8 bytes",
    "tail",
    "next",
  ]);
});
