/*
 * Starts a real page server with stubbed options and sends it bare HTTP requests, so that each
 * test decides which headers arrive. Before the tests, one link is opened, and its answer yields
 * the cookie and the page key that `ask` and `getTicket` send from then on. The tests of the group
 * share that server and the `hasOwnBrowser` switch, so whoever turns the switch has to turn it
 * back. The last test starts servers of its own and compares only their ports.
 */
import { once } from "node:events";
import { type IncomingHttpHeaders, type RequestOptions, request as send } from "node:http";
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
  let pageKey: string;
  let hasOwnBrowser = false;

  const ask = (path: string, headers: RequestOptions["headers"] = {}, method = "GET") =>
    new Promise<Answer>((resolve, reject) => {
      // Later entries win, so a test replaces the host or the cookie by naming it, and `cookie:
      // ""` stands for a browser that has none.
      const given = { host: HOST, cookie, ...headers };
      const request = send({ port: server.port, method, path, headers: given, setHost: false }, async (response) =>
        resolve({ status: response.statusCode!, headers: response.headers, body: await text(response) }),
      );
      // Node reports a 101 through this event instead of the response callback, so without it the
      // promise would stay open. The socket is of no more use and would keep the connection alive.
      request.on("upgrade", (_, socket) => {
        socket.destroy();
        resolve({ status: 101, headers: {}, body: "" });
      });
      request.on("error", reject);
      request.end();
    });
  const getTicket = async () => (await ask("/.desktop/ticket", { "x-desktop-page-key": pageKey }, "POST")).body;
  const upgrade = {
    connection: "Upgrade",
    upgrade: "websocket",
    "sec-websocket-version": "13",
    "sec-websocket-key": "dGhlIHNhbXBsZSBub25jZQ==",
    origin: `http://${HOST}`,
  };
  const pathOf = (link: string) => link.slice(link.indexOf("/.desktop"));

  beforeAll(async () => {
    server = await startPageServer({
      schemes: new Map([["testapp", answerTestApp]]),
      changeHeaders: (headers) => ({ ...headers, "content-security-policy": "default-src 'self'; script-src 'self'" }),
      isRedirectPrevented: () => false,
      hasOwnBrowser: () => hasOwnBrowser,
      frameDocument: (pageId) => `frame of ${pageId}`,
      // Done at once, so that the frame's answer, which waits for this between its two halves,
      // ends without a browser.
      whenWanted: async () => {},
      frameStart: (id) => ({ id }),
      // Empty, so the script that the server puts into a page shows up as an element without
      // content.
      pageScript: () => "",
      acceptSocket,
      answerSync: async () => new Uint8Array(),
      keepFile: async () => "",
    });
    // Sent without a cookie, as by a browser that comes for the first time: the key in the link
    // has to be enough.
    const opened = await ask(pathOf(server.link("7", HOST)), { cookie: "" });
    expect(opened.body).toContain("frame of 7");
    const [setCookie] = opened.headers["set-cookie"]!;
    // Six digits are at least 100,000 seconds, which is more than 27 hours.
    expect(setCookie).toMatch(/; Max-Age=\d{6,}; HttpOnly; SameSite=Strict$/);
    // A browser sends back only the name and value, which stand before the first semicolon.
    cookie = setCookie.split(";")[0];
    // A session's cookie would go with our browser's last window, which may be opened again.
    expect(server.cookie.expires).toBeGreaterThan(Date.now() / 1000 + 24 * 60 * 60);
    // The key is in the inline script that follows the frame's document when a link was opened.
    pageKey = /keepPageKey\("([^"]+)"\)/.exec(opened.body)![1];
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
    // This time the valid cookie goes along and doesn't help, because the key is redeemed before
    // anyone looks at the cookie.
    expect((await ask(path)).status).toBe(403);
    expect((await ask("/.desktop/open?key=guess")).status).toBe(403);
  });

  // Each row spoils an otherwise good request. In the row with "é", the secret has 43 characters
  // but 86 bytes in UTF-8, so a comparison of bytes meets another length than one of characters.
  it.each([
    ["a host that isn't its own", { host: "localhost" }],
    ["a name that another site gave this machine", { host: "evil.example" }],
    ["a missing secret", { cookie: "" }],
    ["a wrong secret", { cookie: `desktop-key=${"A".repeat(43)}` }],
    ["a secret of letters that take two bytes", { cookie: `desktop-key=${"\u00e9".repeat(43)}` }],
    ["another site's page", { origin: "https://evil.example" }],
    ["a page without an origin", { origin: "null" }],
    ["a page on another port of this machine", { "sec-fetch-site": "same-site", "sec-fetch-dest": "script" }],
  ])("refuses %s, also for sockets", async (_, headers) => {
    expect(await ask("/", headers)).toMatchObject({ status: 403, body: expect.not.stringContaining("notes") });
    // The ticket is fetched with good headers, so that the refusal can come only from the row's
    // own. For the same reason the row is spread after `upgrade`, whose origin it may have to
    // replace.
    const socket = `/.desktop/channel?role=page&page=7&ticket=${await getTicket()}`;
    expect((await ask(socket, { ...upgrade, ...headers })).status).toBe(403);
    expect(acceptSocket).not.toHaveBeenCalled();
  });

  it("survives who asks for nonsense, and who hangs up on the answer", async () => {
    // Neither this address nor the next begins with a slash, so both are turned down before they
    // are parsed.
    expect((await ask("*")).status).toBe(400);
    expect((await ask("http://[/")).status).toBe(400);
    for (let attempt = 0; attempt < 20; attempt += 1) {
      const socket = connect(server.port, "127.0.0.1");
      await once(socket, "connect");
      socket.write(
        "GET /.desktop/channel?page=7 HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n",
      );
      // Resets the connection instead of closing it, so the server's 403 may meet a socket that is
      // gone. An error there without a listener would end the process; the request after the loop
      // shows that the server still answers.
      socket.resetAndDestroy();
    }
    expect((await ask("/")).status).toBe(200);
  });

  it("accepts a socket once for each ticket, and none without an origin", async () => {
    const socket = `/.desktop/channel?role=page&page=7&ticket=${await getTicket()}`;
    expect((await ask(socket, upgrade)).status).toBe(101);
    expect(acceptSocket).toHaveBeenCalledExactlyOnceWith(expect.anything(), "page", "7");
    expect((await ask(socket, upgrade)).status).toBe(403);
    const { origin: _, ...withoutOrigin } = upgrade;
    // A fresh ticket, as the first one is spent and would be refused for that alone.
    const another = `/.desktop/channel?role=page&page=7&ticket=${await getTicket()}`;
    expect((await ask(another, withoutOrigin)).status).toBe(403);
  });

  // Another server on this machine sees the cookie of whoever visits it.
  it("gives the application to nobody who has only the cookie", async () => {
    for (const path of ["ticket", "sync?page=7", "file?name=a"]) {
      // `ask` adds the valid cookie in both cases, so it is the page key, absent or wrong, that
      // decides.
      for (const headers of [{}, { "x-desktop-page-key": "A".repeat(43) }]) {
        expect((await ask(`/.desktop/${path}`, headers, "POST")).status).toBe(403);
      }
    }
    // The script itself is served to whoever has the cookie, but the key is left out while the
    // browser isn't our own.
    const frameScript = await ask("/.desktop/frame.js?page=7");
    expect(frameScript).toMatchObject({ status: 200, body: expect.not.stringContaining(pageKey) });
    expect((await ask("/", { "sec-fetch-dest": "document" })).body).not.toContain(pageKey);
  });

  it("opens without a link only in our own browser, which then needs nothing but the cookie", async () => {
    expect((await ask("/.desktop/start?page=7", { cookie: "" })).status).toBe(403);
    expect((await ask("/", { "sec-fetch-dest": "document", "sec-fetch-site": "same-site" })).status).toBe(403);
    // The server asks for this at each request, so the change takes effect without a restart.
    hasOwnBrowser = true;
    expect((await ask("/.desktop/start?page=7", { cookie: "" })).body).toContain("frame of 7");
    expect((await ask("/.desktop/frame.js?page=7")).body).toContain(pageKey);
    hasOwnBrowser = false;
  });

  it("lets run the scripts of the page's own document, and none that was put in later", async () => {
    // "navigate" makes the server treat the answer as a page. The destination has to be "iframe",
    // since a "document" would get the frame instead of the handler's answer.
    const page = await ask("/page", { "sec-fetch-mode": "navigate", "sec-fetch-dest": "iframe" });
    // Each answer has a nonce of its own, so the expected texts are built from the one in the
    // header.
    const nonce = /'nonce-([^']+)'/.exec(String(page.headers["content-security-policy"]))![1];
    expect(page.headers["content-security-policy"]).toBe(`default-src 'self'; script-src 'nonce-${nonce}' 'self'`);
    // The server's script comes right behind the doctype, as there is no head. The inline script
    // gets the nonce, while the one with a `src` gets none and runs under 'self'.
    expect(page.body).toBe(
      `<!doctype html><script nonce="${nonce}"></script><script nonce="${nonce}">first</script><script src="a.js">`,
    );
  });
});

it("has the same port at each start, and the same other one while another program has it", async () => {
  let profile = "/home/jo/studio";
  // No request is made here, so the options left out are not called.
  const start = () => startPageServer({ schemes: new Map(), profile } as never);
  let first = await start();
  // A studio of another test may have the very port; those that the system gives away are higher.
  while (first.port > 32_000) {
    first.close();
    // A longer profile gives another sum and with it another port to try. Those derived from a
    // profile lie from 20,000 to 31,999, or one higher when the first is taken.
    profile += "o";
    first = await start();
  }
  // Started while `first` holds the port: if that is 20,500, this one gets 20,501, and so does the
  // next after this one has closed. Once `first` has closed too, 20,500 is free again for the
  // last.
  const beside = await start();
  beside.close();
  const besideAgain = await start();
  besideAgain.close();
  first.close();
  const again = await start();
  again.close();
  expect([again.port, beside.port, besideAgain.port]).toEqual([first.port, first.port + 1, first.port + 1]);
});

/**
 * Repeats the address it was asked for, so that a test sees what reached the handler. Only "/page"
 * gives HTML, with one inline script and one that has a `src`.
 */
async function answerTestApp({ url }: Request): Promise<Response> {
  if (!url.endsWith("/page")) return new Response(`notes of ${url}`);
  const html = '<!doctype html><script>first</script><script src="a.js">';
  return new Response(html, { headers: { "content-type": "text/html" } });
}
