/*
 * Checks the exact text of the lines that go to the host, since member order, the closing line
 * feed and the byte limit are all part of what is compared.
 */
import { describe, expect, it } from "vitest";
import { buildAuthHandshakeLine, buildSidecarRequestLine, withSerializedFields } from "./lines.ts";

describe("a request line", () => {
  it("holds the payload beside id and type, which the payload can't replace", () => {
    const line = buildSidecarRequestLine("req-1", "configure", { id: "other", type: "other", config: 1 });
    expect(line).toBe('{"id":"req-1","type":"configure","config":1}\n');
  });

  it("takes members that are text already", () => {
    expect(buildSidecarRequestLine("req-1", "x", {}, new Map([["plan", '{"a":[1]}']]))).toBe(
      '{"id":"req-1","type":"x","plan":{"a":[1]}}\n',
    );
    // The first field joins an empty object without a comma; the second sees '{"a":1}' and needs
    // one.
    expect(
      withSerializedFields(
        "{}",
        new Map([
          ["a", "1"],
          ["b", "2"],
        ]),
      ),
    ).toBe('{"a":1,"b":2}');
  });

  it("may be 65536 bytes long, counted in UTF-8", () => {
    const overhead = buildSidecarRequestLine("req-1", "x", { text: "" }).length - 1;
    // The overhead is 35 bytes, so 65,501 are left: 32,750 two-byte letters (repeat drops the
    // half) and one "x". That makes 65,536, and 65,537 with the line feed, which the limit doesn't
    // count.
    const text = "é".repeat((65_536 - overhead) / 2) + "x".repeat(overhead % 2);
    expect(Buffer.byteLength(buildSidecarRequestLine("req-1", "x", { text }))).toBe(65_537);
    expect(() => buildSidecarRequestLine("req-1", "x", { text: `${text}x` })).toThrow(
      expect.objectContaining({
        code: "invalid_request",
        recoverable: false,
        message: 'Sidecar request "x" is 65537 bytes, over the 65536-byte request line limit',
      }),
    );
  });
});

it("opens a connection with its token", () => {
  expect(buildAuthHandshakeLine("secret")).toBe('{"type":"auth","token":"secret"}\n');
});
