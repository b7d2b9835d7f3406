/*
 * Sends values through encodeCopy and decodeCopy within one process and checks that what arrives
 * equals what left. Most cases make a single round trip with no memory of earlier messages. The
 * case on packed values carries a sender's and a receiver's state across several messages, which
 * must stay in step. Others look at the encoded bytes themselves, or expect a refusal.
 */
import { describe, expect, it } from "vitest";
import { decodeCopy, encodeCopy } from "./structuredCopy.ts";

/**
 * Neither call gets a PackedValues, so each starts with an empty one and nothing carries over
 * between copies.
 */
const copy = (value: unknown) => decodeCopy(encodeCopy(value));

describe("structured copies", () => {
  // toStrictEqual also tells a member that is undefined from one that is missing, which a plain
  // JSON round trip would lose.
  it.each([
    ["plain records", { name: "Bass", notes: [1, 2.5, null, true, "ä\u2028"], empty: {} }],
    ["records of more than a megabyte", Array(100_000).fill({ name: "é → ♯" })],
    ["missing members", { present: undefined, list: [undefined, 1] }],
    ["numbers that JSON loses", [Number.NaN, Number.POSITIVE_INFINITY, -0, 12n]],
    [
      "containers",
      new Map<unknown, unknown>([
        ["a", new Set([1, new Date(5)])],
        [{ b: 1 }, new Date(Number.NaN)],
      ]),
    ],
    [
      "bytes at any depth",
      { plan: { pcm: [new Float32Array([0.5, -1]), new Uint8Array(3).buffer] }, view: new BigInt64Array([7n]) },
    ],
    ["records that look like the layer's own marks", { $: "undefined", of: [{ $: 1 }, new Uint8Array([1])] }],
    ["members with names of the language's own", JSON.parse('{"__proto__": {"a": 1}, "constructor": null}')],
  ])("keeps %s", (_, value) => expect(copy(value)).toStrictEqual(value));

  it("sends a long text once, to the letter", () => {
    const text = `\ufeff${"N: C4 @1:1 → 1\n".repeat(1000)}`;
    // The lone surrogate makes the second text ill-formed, so it stays in the JSON, while the
    // other three share one part.
    const value = { before: text, after: [text, `${text}\ud83c`], names: new Map([[text, 1]]) };
    expect(copy(value)).toStrictEqual(value);
    expect(encodeCopy(Array(7).fill(text)).length).toBeLessThan(2 * encodeCopy(text).length);
  });

  it("leaves no wide letter in the JSON, which would slow down the reading of all of it", () => {
    const value = { "→": "N: C4 @1:1 → 1", escaped: "\\u2192 \\→", names: ["Küche", "Don’t", "サビ", "🎹", "\ud83c"] };
    expect(copy(value)).toStrictEqual(value);
    // The first four bytes are the length of the JSON, not letters, and may well exceed 0x7f.
    expect(Math.max(...encodeCopy(value).subarray(4))).toBeLessThan(0x80);
  });

  it("sends a packed value as it is, and only names it when the message before it had it, too", () => {
    const packed = (value: unknown) => ({
      value,
      bytes: new TextEncoder().encode(JSON.stringify(value)),
      [Symbol.toStringTag]: "PackedJson",
    });
    const [a, b, c] = ["ä", "b", "c"].map((key) => packed(Array(99).fill({ key, beat: 0.5, $: "text" })));
    const [sent, received] = [{ last: [] }, { last: [] }];
    const sizes = [[a, b], [b, c, b], [], [c, b], [a]].map((values) => {
      const bytes = encodeCopy({ values }, sent);
      expect(decodeCopy(bytes, received)).toStrictEqual({ values: values.map((each) => each!.value) });
      return Math.round(bytes.length / a!.bytes.length);
    });
    // The second message names `b` and sends only `c`. The empty one leaves the memory alone, so
    // `c` and `b` are both named after it; by then `a` is forgotten and travels again.
    expect(sizes).toEqual([2, 1, 0, 0, 1]);
    // What can't be sent leaves no trace.
    expect(() => encodeCopy([b, () => {}], sent)).toThrow("function");
    expect(decodeCopy(encodeCopy([a, b], sent), received)).toStrictEqual([a!.value, b!.value]);
  });

  it("sends only the bytes that a view shows, and never shares memory", () => {
    const block = new Uint8Array([1, 2, 3, 4, 5]);
    const received = copy(Buffer.from(block.buffer, 1, 2)) as Uint8Array;
    expect(received).toStrictEqual(new Uint8Array([2, 3]));
    expect(received.buffer.byteLength).toBe(2);
  });

  it("refuses what can't be copied", () => {
    const endless: Record<string, unknown> = {};
    endless.self = endless;
    expect(() => encodeCopy({ run: () => {} })).toThrow("function");
    expect(() => encodeCopy(endless)).toThrow("contains itself");
    // Turns the mark "record" into "secosd", a kind that unpackMarked doesn't know.
    expect(() => decodeCopy(encodeCopy([{ $: 1 }]).map((byte) => (byte === 0x72 ? 0x73 : byte)))).toThrow();
  });
});
