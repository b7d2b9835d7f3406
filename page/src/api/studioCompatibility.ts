/*
 * Keeps one verdict on this build for the whole module, starting at compatible. Changes go through
 * a single setter that stores the new value before it tells listeners, so whoever is called can
 * read the new state at once. A required update outranks the rest: neither recommending an update
 * nor clearing that recommendation moves it.
 */
import { studioUpdateRequiredSchema } from "@corvane/api-contracts";
import { createEventChannel } from "../store/eventChannel.ts";

/** Whether the hosted service still accepts this build of the studio. */
export type StudioCompatibility =
  | { readonly status: "compatible" }
  | { readonly status: "update_recommended" }
  | { readonly status: "update_required"; readonly minimumVersion: string | null };

let compatibility: StudioCompatibility = { status: "compatible" };
const changed = createEventChannel("studioCompatibility");

export const getStudioCompatibility = (): StudioCompatibility => compatibility;
export const onStudioCompatibilityChanged = (listener: () => void): (() => void) => changed.on(listener);

function become(next: StudioCompatibility): void {
  compatibility = next;
  changed.emit();
}

export function markStudioUpdateRequired(minimumVersion: string | null): void {
  // A repeated refusal with the same minimum version stays silent; another version, or a change to
  // or from null, is announced again.
  const isKnown = compatibility.status === "update_required" && compatibility.minimumVersion === minimumVersion;
  if (!isKnown) become({ status: "update_required", minimumVersion });
}

export function recommendStudioUpdate(): void {
  if (compatibility.status === "compatible") become({ status: "update_recommended" });
}

export function clearStudioUpdateRecommendation(): void {
  if (compatibility.status === "update_recommended") become({ status: "compatible" });
}

/** Answers whether the response says that this studio is too old. */
export function handleStudioUpdateRequiredResponse(status: number, body: unknown): boolean {
  // A 426 whose body doesn't fit the schema gives false as well, and leaves the state as it was.
  const answer = status === 426 ? studioUpdateRequiredSchema.safeParse(body).data : undefined;
  if (!answer) return false;
  markStudioUpdateRequired(answer.minimumVersion);
  return true;
}
