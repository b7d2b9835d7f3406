import { once } from "node:events";
import { get, type IncomingHttpHeaders, type RequestOptions } from "node:http";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { type PageServer, startPageServer } from "./pageServer.ts";

interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

describe("who may speak to the page server", () => {
  const HOST = "app.testapp.localhost";
  const acceptSocket = vi.fn();
  let server: PageServer;
  let cookie: string;

  const ask = (path: string, headers: RequestOptions["headers"] = {}) =>
    new Promise<Answer>((resolve, reject) => {
      const options = { port: server.port, path, headers: { host: HOST, cookie, ...headers }, setHost: false };
      const request = get(options, async (response) =>
        resolve({ status: response.statusCode!, headers: response.headers, body: await text(response) }),
      );
      request.on("upgrade", (_, socket) => {
        socket.destroy();
        resolve({ status: 101, headers: {}, body: "" });
      });
      request.on("error", reject);
    });
  const pathOf = (link: string) => link.slice(link.indexOf("/.desktop"));

  beforeAll(async () => {
    server = await startPageServer({
      schemes: new Map([["testapp", async ({ url }) => new Response(`notes of ${url}`)]]),
      changeHeaders: (headers) => headers,
      isRedirectPrevented: () => false,
      frameDocument: (pageId) => `frame of ${pageId}`,
      whenWanted: async () => {},
      frameScript: () => "",
      pageScript: () => "",
      acceptSocket,
      answerSync: async () => new Uint8Array(),
      keepFile: async () => "",
    });
    const opened = await ask(pathOf(server.link("7", HOST)), { cookie: "" });
    expect(opened.body).toContain("frame of 7");
    const [setCookie] = opened.headers["set-cookie"]!;
    expect(setCookie).toMatch(/; HttpOnly; SameSite=Strict$/);
    cookie = setCookie.split(";")[0];
  });
  afterAll(() => server.close());

  it("answers the page", async () => {
    expect(await ask("/a?b=1")).toMatchObject({ status: 200, body: "notes of testapp://app/a?b=1" });
    expect(await ask("/", { host: `${HOST}:${server.port}`, "sec-fetch-site": "same-origin" })).toMatchObject({
      status: 200,
    });
  });

  it("opens with a link only once", async () => {
    const path = pathOf(server.link("7", HOST));
    expect((await ask(path, { cookie: "" })).status).toBe(200);
    expect((await ask(path)).status).toBe(403);
    expect((await ask("/.desktop/open?key=guess")).status).toBe(403);
  });

  it.each([
    ["a host that isn't its own", { host: "localhost" }],
    ["a name that another site gave this machine", { host: "evil.example" }],
    ["a missing secret", { cookie: "" }],
    ["a wrong secret", { cookie: `desktop-key=${"A".repeat(43)}` }],
    ["another site's page", { origin: "https://evil.example" }],
    ["a page without an origin", { origin: "null" }],
    ["a page on another port of this machine", { "sec-fetch-site": "same-site", "sec-fetch-dest": "script" }],
  ])("refuses %s, also for sockets", async (_, headers) => {
    expect(await ask("/", headers)).toMatchObject({ status: 403, body: expect.not.stringContaining("notes") });
    const upgrade = {
      connection: "Upgrade",
      upgrade: "websocket",
      "sec-websocket-version": "13",
      "sec-websocket-key": "dGhlIHNhbXBsZSBub25jZQ==",
      origin: `http://${HOST}`,
    };
    expect((await ask("/.desktop/channel?role=page&page=7", { ...upgrade, ...headers })).status).toBe(403);
    expect(acceptSocket).not.toHaveBeenCalled();
  });

  it("survives who asks for nonsense, and who hangs up on the answer", async () => {
    expect((await ask("*")).status).toBe(400);
    expect((await ask("http://[/")).status).toBe(400);
    for (let attempt = 0; attempt < 20; attempt += 1) {
      const socket = connect(server.port, "127.0.0.1");
      await once(socket, "connect");
      socket.write(
        "GET /.desktop/channel?page=7 HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n",
      );
      socket.resetAndDestroy();
    }
    expect((await ask("/")).status).toBe(200);
  });

  it("accepts the page's own socket, and none without an origin", async () => {
    const upgrade = {
      connection: "Upgrade",
      upgrade: "websocket",
      "sec-websocket-version": "13",
      "sec-websocket-key": "dGhlIHNhbXBsZSBub25jZQ==",
    };
    expect((await ask("/.desktop/channel?role=page&page=7", upgrade)).status).toBe(403);
    expect((await ask("/.desktop/channel?role=page&page=7", { ...upgrade, origin: `http://${HOST}` })).status).toBe(
      101,
    );
    expect(acceptSocket).toHaveBeenCalledWith(expect.anything(), "page", "7");
  });
});
