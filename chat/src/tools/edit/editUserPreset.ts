/*
 * Runs one operation on the user's preset library and wraps the outcome in a tool result envelope.
 * Parsed input goes to a switch over the operations; saving and overwriting first take the current
 * synth sound from a project track. Library results that are not ok are turned into thrown errors,
 * which a single catch turns into failure envelopes. Cancellation is the exception and is thrown
 * on to the caller.
 */
import {
  assertUserPresetResultKeys,
  type EditUserPresetInput,
  editUserPresetInputSchema,
  toUserPresetSummary,
} from "@corvane/agent-contracts";
import {
  deleteUserPreset,
  duplicateUserPreset,
  getUserPreset,
  listUserPresets,
  overwriteUserPreset,
  renameUserPreset,
  saveUserPreset,
  type UserPresetResult,
  type UserPresetSaveInput,
  userPresetLineage,
} from "@corvane/editors/instruments";
import { isProjectTrack, trackDeviceKind } from "@corvane/page/project/read";
import { resolveTrackSynthPatch } from "@corvane/playback/plans";
import { isAudioTrack } from "@corvane/project-ops";
import { isUserPresetId, pickDefined, type UserPresetEnvelope, UserPresetError } from "@corvane/sound-catalog";
import { z } from "zod";
import { defineClientTool, type ToolRunContext } from "../clientTool.ts";
import { irrevertibleToolResults } from "../results/ephemeralResults.ts";
import { NO_DURABLE_MUTATION_REASON } from "../results/mutationResult.ts";
import { toToolError } from "../results/toolError.ts";
import type { ToolResultEnvelope } from "../results/toolResultEnvelope.ts";
import { refuseOtherInstrument } from "../runs/knownInstruments.ts";
import { isToolCanceledError, throwIfToolCancelled } from "../toolCancellation.ts";
import { viewOf } from "../toolProjectState.ts";

export const userPresetToolResults = irrevertibleToolResults(NO_DURABLE_MUTATION_REASON);

export const editUserPresetToolEntry = defineClientTool({
  tool: "edit_user_preset",
  run: (input, context) => runEditUserPreset(input, context),
  results: userPresetToolResults,
});

type Context = Pick<ToolRunContext, "port" | "runId" | "answerId" | "stepId" | "isCurrent">;

/** Changes the user's library of sounds, which is no part of a project: the project's undo takes nothing of it back. */
export async function runEditUserPreset(input: unknown, context: Context): Promise<ToolResultEnvelope> {
  const { runId, stepId } = context;
  const ids = pickDefined({ runId, stepId });
  try {
    // Parsing inside the try means that malformed input comes back as a failure envelope, not as
    // an exception.
    const parsed = editUserPresetInputSchema.parse(input);
    const data = { op: parsed.op, ...(await editLibrary(parsed, context)) };
    assertUserPresetResultKeys(data);
    const reason = "User preset library CRUD is not on the project undo stack.";
    const operationIds = [`userPreset.${parsed.op}`];
    return { status: "success", data, ...ids, operationIds, revert: { supported: false, reason } };
  } catch (error) {
    // A cancelled run must not look like a failed edit, so this error leaves the function
    // unchanged.
    if (isToolCanceledError(error)) throw error;
    const revert = { supported: false, reason: NO_DURABLE_MUTATION_REASON };
    return { status: "failure", ...ids, error: { ...explain(error), retryable: false }, revert };
  }
}

/**
 * Refusals and preset errors keep their own code. Schema errors go through the shared converter,
 * and everything else is reported as INVALID_INPUT, with a general message if the error has none.
 */
function explain(error: unknown): { readonly code: string; readonly message: string } {
  if (error instanceof LibraryRefusal || error instanceof UserPresetError) {
    return { code: error.code, message: error.message };
  }
  if (error instanceof z.ZodError) return toToolError(error);
  const message = (error instanceof Error && error.message) || "User preset library request failed";
  return { code: "INVALID_INPUT", message };
}

/**
 * Carries the code of a refused request through the throw, so that explain can hand it to the
 * caller unchanged.
 */
class LibraryRefusal extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

async function editLibrary(input: EditUserPresetInput, context: Context): Promise<object> {
  const { isCurrent } = context;
  switch (input.op) {
    case "list": {
      const presets = requireValue(await listUserPresets()) ?? [];
      throwIfToolCancelled(isCurrent);
      return { presets: presets.map(toUserPresetSummary) };
    }
    case "save": {
      const { name, category } = input;
      const sound = await soundOfTrack(input.trackId, context);
      // Reading the sound may take time, so cancellation is checked again right before the write.
      // There is no check after the write: once the library has changed, the result is still
      // reported.
      throwIfToolCancelled(isCurrent);
      return stored(await saveUserPreset({ name, ...pickDefined({ category }), ...sound }));
    }
    case "overwrite": {
      const sound = await soundOfTrack(input.trackId, context);
      // The track is read before the preset, so if both are missing, the caller hears about the
      // track.
      const preset = requireValue(await getUserPreset(input.id));
      throwIfToolCancelled(isCurrent);
      if (!preset) throw new UserPresetError("NOT_FOUND", `Unknown user preset: ${input.id}`);
      // Fields left out of the input keep their stored values: with only a new name given, the
      // preset's category is written back as it was.
      const { name = preset.name, category = preset.category } = input;
      return stored(await overwriteUserPreset(input.id, { name, ...pickDefined({ category }), ...sound }));
    }
    case "rename":
      throwIfToolCancelled(isCurrent);
      return stored(await renameUserPreset(input.id, input.name));
    case "duplicate":
      throwIfToolCancelled(isCurrent);
      return stored(await duplicateUserPreset(input.id));
    case "delete":
      throwIfToolCancelled(isCurrent);
      // Called only so that a refused delete throws; the value is not used, and the answer repeats
      // the id from the input.
      requireValue(await deleteUserPreset(input.id));
      return { id: input.id };
  }
}

/**
 * An ok result may still hold undefined, so each caller decides what that means: an empty list, an
 * unknown preset or a failed write.
 */
function requireValue<Value>(result: UserPresetResult<Value>): Value | undefined {
  if (!result.ok) throw new LibraryRefusal(result.code, result.message);
  return result.value;
}

/**
 * A write has to give back the preset it wrote. An ok result without one is thrown as a plain
 * error, which explain reports as INVALID_INPUT.
 */
function stored(result: UserPresetResult<UserPresetEnvelope>): object {
  const preset = requireValue(result);
  if (!preset) throw new Error("User preset library request failed");
  return { preset: toUserPresetSummary(preset) };
}

/** What the track plays now, and what that was made from. */
async function soundOfTrack(
  trackId: string,
  context: Context,
): Promise<Pick<UserPresetSaveInput, "patch" | "lineage">> {
  const snapshot = context.port.getSnapshot();
  // The track has to belong to the project view as well as be present in the entities; failing
  // either gives the same "not found" refusal.
  const track = isProjectTrack(viewOf(snapshot), trackId) ? snapshot.entities.tracks.get(trackId) : undefined;
  if (!track) throw new LibraryRefusal("ENTITY_NOT_FOUND", `Track not found: ${trackId}`);
  // Only a synth has a patch to store, so audio tracks and tracks with another kind of device are
  // refused before a patch is resolved.
  if (isAudioTrack(track) || trackDeviceKind(track) !== "synth") {
    throw new LibraryRefusal("INVALID_INPUT", "User preset save requires a MIDI synth track.");
  }
  refuseOtherInstrument(context, track);
  // The preset id comes before the instrument id, and || also passes over an empty preset id,
  // which ?? would keep.
  const sourceId = track.presetId || track.instrumentId || "";
  const patch = resolveTrackSynthPatch(sourceId, track.instrumentSource);
  return { patch, ...pickDefined({ lineage: userPresetLineage(sourceId, await readUserPreset(sourceId)) }) };
}

/** Undefined as well when it can't be read: the track has its sound all the same. */
async function readUserPreset(sourceId: string): Promise<UserPresetEnvelope | undefined> {
  // Only ids of user presets are looked up. A result that is not ok gives undefined, but a
  // rejected promise still reaches the caller.
  const source = isUserPresetId(sourceId) ? await getUserPreset(sourceId) : undefined;
  return (source?.ok && source.value) || undefined;
}
