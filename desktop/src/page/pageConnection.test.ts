/*
 * Drives a page connection with no browser or network: sockets are event emitters, the tab is a
 * mocked `ask`, and messages pass through the real encoder and decoder. Each test starts from a
 * fresh connection whose tab counts as showing the page, so `connect` can join it at once as frame
 * or page. What a document says enters by the socket's message event, and what the connection
 * sends back is gathered in a list that `call` reads. The mocks are shared, so their calls are
 * cleared before each test.
 */
import { EventEmitter } from "node:events";
import { beforeEach, expect, it, vi } from "vitest";
import type { WebSocket } from "ws";
import { decodeCopy, encodeCopy } from "../channel/structuredCopy.ts";
import { createPageConnection, type PageConnection, type PageTab } from "./pageConnection.ts";

const answerFrame = vi.fn(async () => "the user's files");
const ask = vi.fn(async (_method: string, _parameters?: object) => ({ result: { objectId: "field" } }));
let connection: PageConnection;

/** A document that says whatever it likes. */
function connect(role: "frame" | "page") {
  const said: unknown[][] = [];
  const socket = Object.assign(new EventEmitter(), {
    OPEN: 1,
    readyState: 1,
    send: (bytes: Uint8Array) => void said.push(decodeCopy(bytes) as unknown[]),
    close: vi.fn(),
  });
  connection.acceptSocket(role, socket as unknown as WebSocket);
  const say = (message: unknown) => void socket.emit("message", Buffer.from(encodeCopy(message)));
  return {
    socket,
    say,
    async call(channel: string, ...args: unknown[]) {
      // The count of messages heard so far doubles as the call's number, so a new socket's first
      // call has number 0. The last message is taken for the answer: nothing else may be sent to
      // this socket meanwhile.
      const before = said.length;
      say(["call", before, channel, args]);
      await vi.waitFor(() => expect(said.length).toBeGreaterThan(before));
      return said.at(-1);
    },
  };
}

const requestHandlers = {
  // Plays an application that starts a file drag while the page waits; at any other time
  // `startFileDrag` throws.
  answerSync: (page: { startFileDrag(path: string): void }) => page.startFileDrag("/song.mid"),
};
const around = { requestHandlers, answerFrame, toSchemeAddress: String, frameAddress: String, onFrame() {} } as never;

beforeEach(() => {
  vi.clearAllMocks();
  connection = createPageConnection(1, around, () => true);
  connection.showIn({ ask, openSession: vi.fn() } as unknown as PageTab, true);
});

it("loads a page anew that was outdated before its window knew it", () => {
  const ahead = createPageConnection(2, around, () => true);
  void ahead.page.load("http://page/");
  // With neither tab nor frame, this only marks the page as outdated. `showIn` is then told that
  // the tab shows the page already, so the navigation can come from that mark alone.
  ahead.page.reload();
  ahead.showIn({ ask, openSession: vi.fn() } as unknown as PageTab, true);
  expect(ask).toHaveBeenCalledWith("Page.navigate", { url: "http://page/" });
});

it("asks again for a page that was stopped on its way", async () => {
  void connection.page.load("http://page/");
  // Forgets the navigation that `load` has just asked for. No frame connects, so the next one
  // comes from the retry, due 1000 ms after `showIn`.
  ask.mockClear();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledWith("Page.navigate", { url: "http://page/" }), 10_000);
});

it("hears nothing of the page that its tab showed before", async () => {
  const moved = Promise.withResolvers<void>();
  connection = createPageConnection(3, around, () => true);
  void connection.page.load("http://box/");
  // The navigation stays open until `moved` resolves, and so long the tab counts as showing
  // something else.
  const tab = { ask: (method: string) => (method === "Page.navigate" ? moved.promise : Promise.resolve()) };
  connection.showIn(tab as unknown as PageTab, false);
  const framed = vi.fn();
  connection.onceFramed(framed);
  const late = [connect("frame"), connect("page")];
  late[1].say(["send", "desktop:address", ["http://studio/"]]);
  expect(late.map(({ socket }) => socket.close.mock.calls.length)).toEqual([1, 1]);
  expect([framed.mock.calls.length, connection.page.address()]).toEqual([0, "http://box/"]);

  moved.resolve();
  // The connection learns of the move a moment after the promise resolves, so a frame may still be
  // turned away at first. Later frames can't raise the count, because a listener is dropped once
  // called.
  await vi.waitFor(() => {
    connect("frame");
    expect(framed).toHaveBeenCalledOnce();
  });
});

it("fails a question that was asked in a tab when another one takes over", async () => {
  connect("frame");
  const asked = connection.askFrame("ask-files", {});
  connect("frame");
  // The question must have failed already: if it were still pending, the second promise would win
  // the race and nothing would be thrown.
  await expect(Promise.race([asked, Promise.resolve("waits for good")])).rejects.toThrow("The window was closed.");
});

it("shows folders only while a file is being chosen", async () => {
  const frame = connect("frame");
  expect(await frame.call("desktop:list-folder", "/")).toEqual(["failure", 0, "No file is being chosen."]);
  // Nobody waits for the answer to a `send`, and of the folder requests sent that way only
  // `choose` is passed on.
  frame.say(["send", "desktop:create-folder", ["/", "mine"]]);
  expect(answerFrame).not.toHaveBeenCalled();

  const chosen = connection.askFrame("ask-files", {});
  expect(await frame.call("desktop:list-folder", "/")).toContain("the user's files");
  // Questions are numbered from 1 in each connection. The answer also removes the question, which
  // closes the folders again.
  frame.say(["send", "desktop:answer", [1, ["/song.mid"]]]);
  expect(await chosen).toEqual(["/song.mid"]);
  expect(await frame.call("desktop:list-folder", "/")).toContain("No file is being chosen.");
});

it("gives the page no file but the one that the application has just named, and that once", async () => {
  const page = connect("page");
  const heldFiles = () => ask.mock.calls.filter(([method]) => method === "DOM.setFileInputFiles");
  await page.call("desktop:hold-file", "/etc/passwd");
  expect(heldFiles()).toEqual([]);
  // The drag names `/song.mid`. The first request below uses that up and the second finds nothing;
  // the path that the page passes is ignored.
  await connection.answerSync("drag", []);
  await page.call("desktop:hold-file", "/etc/passwd");
  await page.call("desktop:hold-file", "/etc/passwd");
  expect(heldFiles()).toEqual([["DOM.setFileInputFiles", { files: ["/song.mid"], objectId: "field" }]]);
});

// Each message sits in an array of its own because `it.each` spreads the outer one into arguments:
// `[["call"]]` says `["call"]`.
it.each([[null], [7], [["call"]], [["send", 1, []]], [["call", 1, "a", null]]])(
  "hangs up on who says %j, and lives on",
  (message) => {
    const { say, socket } = connect("page");
    say(message);
    expect(socket.close).toHaveBeenCalledOnce();
  },
);
