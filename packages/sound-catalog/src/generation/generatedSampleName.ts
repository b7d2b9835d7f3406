/*
 * Turns a prompt into a short display name by dropping the request wording and end marks,
 * shortening the rest and passing it to the shared name normaliser, which may give `undefined`.
 */
import { normalizeSynthSampleDisplayName } from "../synth/model/sampleDisplayName.ts";
import { cutText } from "./cutText.ts";

export const DESCRIPTIVE_GENERATED_SAMPLE_NAME_MAX = 48;

export const LEADING_GENERATION_REQUEST =
  /^(?:please\s+)?(?:generate|create|make|add|design|produce)\s+(?:me\s+)?(?:(?:an?|the|some)\s+)?/i;

/** What to call a sound that was asked for in words: `"Please make me a dusty kick!"` gives `"Dusty kick"`. */
export function descriptiveGeneratedSampleName(prompt: string): string | undefined {
  const request = prompt.replace(/\s+/g, " ").trim();
  const description = withoutEndMarks(request.replace(LEADING_GENERATION_REQUEST, ""));
  // "make a" leaves just "a", too short for a name, so the whole request is used.
  const source = description.length >= 2 ? description : withoutEndMarks(request);
  // One place is kept for the ellipsis: 47 units and "…" make 48.
  const name =
    source.length > DESCRIPTIVE_GENERATED_SAMPLE_NAME_MAX
      ? `${cutText(source, DESCRIPTIVE_GENERATED_SAMPLE_NAME_MAX - 1).trimEnd()}…`
      : source;
  return normalizeSynthSampleDisplayName(name.charAt(0).toUpperCase() + name.slice(1));
}

function withoutEndMarks(text: string): string {
  return text.replace(/[.!?]+$/, "").trim();
}
