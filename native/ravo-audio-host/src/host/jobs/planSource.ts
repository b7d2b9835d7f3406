import { readFile, stat } from "node:fs/promises";
import { PLAYBACK_PLAN_MAX_PAYLOAD_BYTES } from "@corvane/agent";
import { invalidRequest } from "../hostError.ts";

/** A plan as it came with its request: in the line, or in a file when it was too long for that. Nothing is checked yet. */
export type PlanSource = { readonly plan: unknown } | { readonly file: string };

export async function readPlanSource(source: PlanSource): Promise<unknown> {
  if ("plan" in source) return source.plan;
  const { size } = await stat(source.file);
  if (size > PLAYBACK_PLAN_MAX_PAYLOAD_BYTES) {
    throw invalidRequest(`The playback plan has ${size} bytes, more than ${PLAYBACK_PLAN_MAX_PAYLOAD_BYTES}.`);
  }
  const text = await readFile(source.file, "utf8");
  try {
    return JSON.parse(text);
  } catch {
    throw invalidRequest("The playback plan's file holds no JSON.");
  }
}
