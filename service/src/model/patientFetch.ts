import { once } from "node:events";
import http, { type IncomingMessage } from "node:http";
import https from "node:https";
import { addAbortSignal, Readable } from "node:stream";

/** As `fetch`, which takes five minutes of silence for a failure: a slow computer may think for longer. */
export const patientFetch: typeof fetch = async (address, options) => {
  const request = new Request(address, options);
  const { url, method } = request;
  // The request's own one is forgotten once memory has been cleared.
  const signal = options?.signal ?? request.signal;
  const body = Buffer.from(await request.arrayBuffer());
  const headers = { ...Object.fromEntries(request.headers), "content-length": body.length };
  const asking = (url.startsWith("https:") ? https : http).request(url, { method, headers, signal });
  // Whoever reads the answer hears of it when it breaks off.
  asking.on("error", () => {});
  asking.end(body);
  const [answer] = (await once(asking, "response").catch((cause: Error) => {
    throw cause.name === "AbortError" ? cause : new TypeError("fetch failed", { cause });
  })) as [IncomingMessage];
  if (answer.headers.location) {
    answer.destroy();
    return fetch(address, options);
  }
  return new Response(Readable.toWeb(addAbortSignal(signal, answer)) as ReadableStream, {
    status: answer.statusCode,
    headers: Object.entries(answer.headers).map(([name, value]) => [name, String(value)]),
  });
};
