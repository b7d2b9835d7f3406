/*
 * Puts a seat between fake sockets and a fake tab, and looks at what gets through. Messages cross
 * `connect` as encoded copies in both directions, as bytes on a real socket would. Before each
 * test the seat is made anew and shown in a tab whose `ask` records the commands meant for the
 * browser.
 */
import { EventEmitter } from "node:events";
import { beforeEach, expect, it, vi } from "vitest";
import type { WebSocket } from "ws";
import { decodeCopy, encodeCopy } from "../channel/structuredCopy.ts";
import { createPageSeat, type PageSeat, type PageTab } from "./pageSeat.ts";

const answerFrame = vi.fn(async () => "the user's files");
/**
 * Gives the same object id whatever the method, which is why the command expected further down
 * carries "field".
 */
const ask = vi.fn(async (_method: string, _parameters?: object) => ({ result: { objectId: "field" } }));
let seat: PageSeat;

/** A document that says whatever it likes. */
function connect(role: "frame" | "page") {
  const said: unknown[][] = [];
  const socket = Object.assign(new EventEmitter(), {
    OPEN: 1,
    readyState: 1,
    send: (bytes: Uint8Array) => void said.push(decodeCopy(bytes) as unknown[]),
    close: vi.fn(),
  });
  seat.acceptSocket(role, socket as unknown as WebSocket);
  const say = (message: unknown) => void socket.emit("message", Buffer.from(encodeCopy(message)));
  return {
    socket,
    say,
    async call(channel: string, ...args: unknown[]) {
      // The number of messages heard so far doubles as the call's id, and one more than that means
      // that the answer is there. The last message counts as the answer, so calls on one
      // connection have to follow one another.
      const before = said.length;
      say(["call", before, channel, args]);
      await vi.waitFor(() => expect(said.length).toBeGreaterThan(before));
      return said.at(-1);
    },
  };
}

beforeEach(() => {
  vi.clearAllMocks();
  // Any synchronous question starts a drag of "/song.mid"; that is how a test lets the application
  // name a file.
  const desk = { answerSync: (page: { startFileDrag(path: string): void }) => page.startFileDrag("/song.mid") };
  const around = { desk, answerFrame, toSchemeAddress: String, frameAddress: String, onFrame() {} } as never;
  seat = createPageSeat(1, around, () => true);
  seat.showIn({ ask, openSession: vi.fn() } as unknown as PageTab, true);
});

it("shows folders only while a file is being chosen", async () => {
  const frame = connect("frame");
  expect(await frame.call("desktop:list-folder", "/")).toEqual(["failure", 0, "No file is being chosen."]);
  frame.say(["send", "desktop:create-folder", ["/", "mine"]]);
  expect(answerFrame).not.toHaveBeenCalled();

  // Not awaited yet, since it settles only with the frame's answer below. In between, the same
  // request for a folder that failed above succeeds.
  const chosen = seat.askFrame("ask-files", {});
  expect(await frame.call("desktop:list-folder", "/")).toContain("the user's files");
  frame.say(["send", "desktop:answer", [1, ["/song.mid"]]]);
  expect(await chosen).toEqual(["/song.mid"]);
  expect(await frame.call("desktop:list-folder", "/")).toContain("No file is being chosen.");
});

it("gives the page no file but the one that the application has just named, and that once", async () => {
  const page = connect("page");
  const heldFiles = () => ask.mock.calls.filter(([method]) => method === "DOM.setFileInputFiles");
  await page.call("desktop:hold-file", "/etc/passwd");
  expect(heldFiles()).toEqual([]);
  // The page asks for "/etc/passwd" three times: before this line in vain, then once with effect
  // and once more in vain. The one command that results holds "/song.mid", so the path comes from
  // the application and not from the page.
  await seat.answerSync("drag", []);
  await page.call("desktop:hold-file", "/etc/passwd");
  await page.call("desktop:hold-file", "/etc/passwd");
  expect(heldFiles()).toEqual([["DOM.setFileInputFiles", { files: ["/song.mid"], objectId: "field" }]]);
});

// In turn: no list at all, a number, a call without its parts, a channel that isn't a string, and
// arguments that aren't a list.
it.each([[null], [7], [["call"]], [["send", 1, []]], [["call", 1, "a", null]]])(
  "hangs up on who says %j, and lives on",
  (message) => {
    const { say, socket } = connect("page");
    say(message);
    expect(socket.close).toHaveBeenCalledOnce();
  },
);
