import { readFile, stat } from "node:fs/promises";
import { PLAYBACK_PLAN_MAX_PAYLOAD_BYTES } from "@corvane/agent/audioEngine";
import { invalidRequest } from "../hostError.ts";

/**
 * A large part of a request, such as its plan, as it came: in the line, or in a file when it was too long for that.
 * Nothing is checked yet.
 */
export type PartSource = { readonly part: unknown } | { readonly file: string };

export async function readPart(source: PartSource): Promise<unknown> {
  if ("part" in source) return source.part;
  const { size } = await stat(source.file);
  if (size > PLAYBACK_PLAN_MAX_PAYLOAD_BYTES) {
    throw invalidRequest(`"${source.file}" has ${size} bytes, more than ${PLAYBACK_PLAN_MAX_PAYLOAD_BYTES}.`);
  }
  const text = await readFile(source.file, "utf8");
  try {
    return JSON.parse(text);
  } catch {
    throw invalidRequest(`"${source.file}" holds no JSON.`);
  }
}
