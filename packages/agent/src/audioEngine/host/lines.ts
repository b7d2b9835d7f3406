import { utf8ByteLength } from "../values.ts";
import { type AudioHostError, AudioSidecarError } from "./sidecarError.ts";

// Main process and audio host exchange JSON objects, one to a line. Bounds count UTF-8 bytes without the line feed.

/** The longest line that goes to the host. Lists that may grow past it must be split, and plans go through a file. */
export const SIDECAR_MAX_NDJSON_LINE_BYTES = 64 * 1024;
/** The longest reply or event that comes back. */
export const AUDIO_SIDECAR_MAX_RESPONSE_LINE_BYTES = 256 * 1024;
export const AUDIO_HOST_STDERR_MAX_LINE_BYTES = 16 * 1024;

export type SidecarResponse<Payload = unknown> =
  { id: string; ok: true; payload: Payload } | { id: string; ok: false; error: AudioHostError };

/** Opens a socket or pipe connection, before the first request; standard streams go without it. */
interface SidecarAuthLine {
  type: "auth";
  token: string;
}

export interface SidecarAuthReply {
  type: "auth";
  ok: boolean;
}

export function buildAuthHandshakeLine(token: string): string {
  return `${JSON.stringify({ type: "auth", token } satisfies SidecarAuthLine)}\n`;
}

/**
 * The line of one request, line feed included. `serialized` holds members that are JSON text already, such as a large
 * plan that must not be written twice.
 */
export function buildSidecarRequestLine(
  id: string,
  type: string,
  payload: object = {},
  serialized?: ReadonlyMap<string, string>,
): string {
  // Named twice, so that they stand first and still win over members of the payload.
  const text = withSerializedFields(JSON.stringify(Object.assign({ id, type }, payload, { id, type })), serialized);
  const bytes = utf8ByteLength(text);
  if (bytes > SIDECAR_MAX_NDJSON_LINE_BYTES) {
    throw new AudioSidecarError(
      "invalid_request",
      `Sidecar request "${type}" is ${bytes} bytes, over the ${SIDECAR_MAX_NDJSON_LINE_BYTES}-byte request line limit`,
    );
  }
  return `${text}\n`;
}

/** `withSerializedFields('{"id":"1"}', new Map([["plan", planText]]))` */
export function withSerializedFields(object: string, fields: ReadonlyMap<string, string> = new Map()): string {
  let text = object;
  for (const [name, json] of fields) {
    const separator = text === "{}" ? "" : ",";
    text = `${text.slice(0, -1)}${separator}${JSON.stringify(name)}:${json}}`;
  }
  return text;
}
