import { describe, expect, it } from "vitest";
import { redactSupportLogText, redactText, redactUnknown } from "./redactText.ts";

const token = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJqYW5lIn0.c2lnbmF0dXJl_-";

describe("redaction of a text", () => {
  it.each([
    [
      String.raw`No /Users/jane/Song.cor, "C:\Users\jane\a b" or (FILE:///srv/x.wav)`,
      `No <path>, "<path> b" or (<path>)`,
    ],
    [String.raw`{ path: 'C:\\Users\\jane\\x.wav' }`, "{ path: '<path>' }"],
    ["/homestead and /srv/x", "<path>stead and /srv/x"],
    ["https://x.example/a?Token=abc&page=2#code=1", "https://x.example/a?Token=<redacted>&page=2#code=<redacted>"],
    [`Bearer ${token}, sent`, "Bearer <redacted>, sent"],
    [`cut: ${token.slice(0, 40)}`, "cut: <redacted>"],
    [`cut: '${token.slice(0, 30)}…${token.slice(-9)}'`, "cut: '<redacted>'"],
    ["jane@example.com", "jane@example.com"],
  ])("%s", (text, redacted) => {
    expect(redactSupportLogText(text)).toBe(redacted);
    expect(redactSupportLogText(redacted)).toBe(redacted);
  });

  it("takes the user's own folders out whole, however they are written", () => {
    const options = {
      privateFolders: ["C:\\Users\\Jane Doe", "C:\\Users\\Jane Doe\\App Data\\Corvane", "D:\\", "/", ""],
    };
    for (const path of [
      String.raw`C:\Users\Jane Doe\x`,
      String.raw`c:\\users\\jane doe\\x.wav`,
      "file:///C:/Users/Jane Doe/x",
      String.raw`C:\Users\Jane Doe\App Data\Corvane\logs`,
    ]) {
      expect(redactText(`Open ${path} failed`, options)).toBe("Open <path> failed");
    }
    expect(redactText("at /Users/Jane Doe/x", { privateFolders: ["/Users/Jane Doe/"] })).toBe("at <path>");
    expect(redactText("at '/Users/Jane D", { privateFolders: ["/Users/Jane Doe"] })).toBe("at '<path>");
    expect(redactText("D:/ and / stay", options)).toBe("D:/ and / stay");
  });

  it("takes out e-mail addresses when asked", () => {
    expect(redactText("Ask jane.doe+x@mail.example.com.", { redactEmails: true })).toBe("Ask <email>.");
  });

  it("reads a long text in a moment", () => {
    // The processor's time: a busy machine only takes longer by the clock.
    const start = process.cpuUsage();
    for (const part of ["a", "eyJ", "a.", "C:\\a", "/home/", "?key=", "@a.", "file://", "/", " "]) {
      redactText(part.repeat(100_000), { redactEmails: true, privateFolders: ["/home/jane doe"] });
    }
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000);
  });
});

it("redacts a value however deep, and ends on one that contains itself", () => {
  const data: Record<string, unknown> = { list: ["/tmp/a", 1, null], code: "?key=1" };
  data.self = data;
  const shared = { at: "/etc/x" };
  expect(redactUnknown([data, shared, shared])).toEqual([
    { list: ["<path>", 1, null], code: "?key=<redacted>", self: "<circular>" },
    { at: "<path>" },
    { at: "<path>" },
  ]);
});
