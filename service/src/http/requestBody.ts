/*
 * Reads request bodies up to a limit and checks them against a zod schema. Faults in size, syntax
 * or shape are thrown as refusals, so a handler goes on only with data that fits its schema.
 */
import type { IncomingMessage } from "node:http";
import type { z } from "zod";
import { Refusal } from "./refusal.ts";

export const MIB = 1024 * 1024;

/** The whole body, which may be no longer than `maxBytes`. */
export async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer> {
  // Refuses before reading. Without the header this compares NaN, which is never larger, and the
  // count below decides.
  if (Number(request.headers["content-length"]) > maxBytes) throw tooLarge(maxBytes);
  const chunks: Buffer[] = [];
  let length = 0;
  // The request stays open when this loop throws, so that the server can still answer it.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > maxBytes) throw tooLarge(maxBytes);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, length);
}

/** An absent body counts as an empty object. */
export async function readJson<Schema extends z.ZodType>(
  request: IncomingMessage,
  schema: Schema,
  maxBytes = MIB,
): Promise<z.output<Schema>> {
  const text = (await readBody(request, maxBytes)).toString();
  return checked(schema, parseJson(text.trim() || "{}"));
}

export function checked<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (result.success) return result.data;
  // Only the first issue is told. A path of "tracks", 0 and "name" reads "tracks.0.name"; an issue
  // with the value as a whole has none.
  const { path, message } = result.error.issues[0];
  throw invalid(path.length > 0 ? `${path.join(".")}: ${message}` : message);
}

const invalid = (reason: string) => new Refusal(400, "INVALID_REQUEST", `The request isn't valid (${reason}).`);

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw invalid("its body isn't JSON");
  }
}

const tooLarge = (maxBytes: number) =>
  new Refusal(413, "TOO_LARGE", `The request is larger than ${Math.floor(maxBytes / 1024)} KiB.`);
