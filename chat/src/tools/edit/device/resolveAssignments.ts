/*
 * Settles which preset each assign edit means and sees that its instrument is installed, while
 * other edits pass through unchanged in their place. A key is looked up among user presets first,
 * then among the synth's factory names, then in the library within what the agent is allowed.
 * Cancellation is checked again after waits, so that a stale run doesn't go on to a download or an
 * assignment. What can't be resolved ends in an `EditDeviceValidationError`.
 */
import type { EditDeviceOperation } from "@corvane/agent-contracts";
import {
  applyUserPresetToTrack,
  getUserPreset,
  listUserPresets,
  normalizePresetKey,
  type ResolvedPreset,
  resolveInstrumentPreset,
  unknownInstrumentMessage,
} from "@corvane/editors/instruments";
import { errorMessageOf } from "@corvane/page/log";
import { type InstrumentAssignment, resolveInstrumentAssignment } from "@corvane/page/project/read";
import { instrumentInstallService } from "@corvane/playback/library";
import {
  type DeviceKind,
  isRecord,
  isSyntheticPresetId,
  isUserPresetId,
  SYNTH_FACTORY_PRESET_CATALOG,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";
import { presetIdsAllowedToAgent } from "../../inspect/instrumentCatalog.ts";
import { EditDeviceValidationError } from "../../results/toolError.ts";
import { throwIfToolCancelled } from "../../toolCancellation.ts";

type Assign = Extract<EditDeviceOperation, { op: "assign" }>;
type ResolvedAssign = { readonly op: "assign" } & InstrumentAssignment;
/**
 * `buildDeviceOperations` takes this form: its assignments carry preset, instrument and device
 * kind already decided.
 */
export type ResolvedDeviceEdit = Exclude<EditDeviceOperation, Assign> | ResolvedAssign;

interface AssignmentContext {
  readonly clientContext?: unknown;
  /**
   * Asked again after waits, as the run may have been replaced during them.
   */
  readonly isCurrent: () => boolean;
  /** Ends the wait for a download. */
  readonly signal: AbortSignal;
}

/** Finds what the agent means by each assignment, and downloads what is missing if it may. */
export async function resolveAssignOperations(
  edits: readonly EditDeviceOperation[],
  context: AssignmentContext,
): Promise<readonly ResolvedDeviceEdit[]> {
  // The installed state is asked for synchronously later on, so it is loaded beforehand, and only
  // if there is an assignment.
  if (edits.some(({ op }) => op === "assign")) await instrumentInstallService.hydrate();
  const resolved: ResolvedDeviceEdit[] = [];
  // One after the other, so a refusal of the second assignment can come after the first one's
  // download is done.
  for (const edit of edits) {
    throwIfToolCancelled(context.isCurrent);
    resolved.push(edit.op === "assign" ? await resolveAssignOperation(edit, context) : edit);
  }
  return resolved;
}

async function resolveAssignOperation(edit: Assign, context: AssignmentContext): Promise<ResolvedAssign> {
  // The instrument id wins if both are given. A blank one such as "  " trims to an empty string
  // and gives way to the preset id.
  const key = edit.instrumentId?.trim() || edit.presetId?.trim();
  if (!key) refuse("assign requires instrumentId and/or presetId");
  const userPresetId = await findUserPreset(key);
  throwIfToolCancelled(context.isCurrent);
  if (userPresetId) {
    // User presets count as synth sounds, so asking for another kind is refused. Nothing has to be
    // installed for them, and one id serves as both preset and instrument.
    requireDeviceKind(edit, userPresetId, "synth");
    return { op: "assign", presetId: userPresetId, instrumentId: userPresetId, deviceKind: "synth" };
  }
  const { presetId, presetName } = await findPreset(synthSoundMeant(edit, key)?.id ?? key, context);
  const assignment = resolveInstrumentAssignment(presetId);
  // Checked before the installation, so that an assignment of the wrong kind doesn't start a
  // download.
  requireDeviceKind(edit, assignment.presetId, assignment.deviceKind);
  await ensureInstrumentInstalled(assignment, presetName.trim() || presetId, context);
  return { op: "assign", ...assignment };
}

/** The tool's description lists them by these names, and the library has instruments that are called the same. */
const synthSoundMeant = ({ deviceKind = "synth" }: Assign, key: string) =>
  SYNTH_FACTORY_PRESET_CATALOG.find(({ name }) => deviceKind === "synth" && name.toLowerCase() === key.toLowerCase());

/** By id or by name. */
async function findUserPreset(key: string): Promise<string | undefined> {
  // A key in the form of a user preset id is final: if it is unknown it is refused, not tried as a
  // name or in the library.
  if (isUserPresetId(key)) {
    const preset = await getUserPreset(key);
    if (!preset.ok) throw new EditDeviceValidationError(preset.message, preset.code);
    return preset.value ? key : refuseUnknownUserPreset(key);
  }
  const listed = await listUserPresets();
  if (!listed.ok) {
    // Without the desktop app there is no such library, and so no preset of that name.
    if (listed.code === "UNSUPPORTED_DEVICE") return undefined;
    throw new EditDeviceValidationError(listed.message, listed.code);
  }
  // Both names are normalized, so differently written ones can match the same key. Two matches are
  // refused, since the name can't tell them apart.
  const named = (listed.value ?? []).filter(({ name }) => normalizePresetKey(name) === normalizePresetKey(key));
  if (named.length > 1) refuse(`Multiple user presets are named "${key}". Assign by id instead.`);
  return named[0]?.id;
}

/**
 * Only a match among the allowed presets is ever returned. `fallback` means that nothing matched;
 * the second, unrestricted lookup then just decides which refusal fits: an unknown name, or an
 * instrument that exists but isn't installed.
 */
async function findPreset(key: string, { clientContext, isCurrent }: AssignmentContext): Promise<ResolvedPreset> {
  const allowedPresetIds = await presetIdsAllowedToAgent(clientContext);
  const preset = await resolveInstrumentPreset(key, { allowedPresetIds });
  throwIfToolCancelled(isCurrent);
  if (preset.matchedBy !== "fallback") return preset;
  const elsewhere = await resolveInstrumentPreset(key);
  throwIfToolCancelled(isCurrent);
  if (elsewhere.matchedBy === "fallback") refuse(unknownInstrumentMessage(key, elsewhere.suggestions));
  // These suggestions come from the restricted lookup, so they name presets that the agent may
  // use.
  const others = preset.suggestions?.length ? ` Installed are, among others: ${preset.suggestions.join(", ")}.` : "";
  return refuse(notInstalled(elsewhere.presetName) + others);
}

const notInstalled = (name: string): string =>
  `${name} is not installed. Open "Manage instruments" to download it first.`;

async function ensureInstrumentInstalled(
  { presetId, instrumentId }: InstrumentAssignment,
  name: string,
  { clientContext, isCurrent, signal }: AssignmentContext,
): Promise<void> {
  // Synthetic presets have nothing to download.
  if (isSyntheticPresetId(presetId) || instrumentInstallService.isInstalled(instrumentId)) return;
  // Of a download that goes on anyway, this only awaits the end: measured at once, the track would have no sound.
  if (!instrumentInstallService.isOnItsWay(instrumentId) && !mayDownloadInstruments(clientContext)) {
    refuse(notInstalled(name));
  }
  try {
    await instrumentInstallService.install(instrumentId, { signal });
  } catch (error) {
    // Goes first, since a cancelled wait also ends in an error and would otherwise be reported as
    // a failed download.
    throwIfToolCancelled(isCurrent);
    refuse(`Failed to download instrument: ${errorMessageOf(error, "Unknown error")}`);
  }
  throwIfToolCancelled(isCurrent);
}

/**
 * Nothing but a literal `true` permits it; a missing context or the string "true" doesn't.
 */
export const mayDownloadInstruments = (clientContext: unknown): boolean =>
  isRecord(clientContext) && clientContext.agentCanDownloadInstruments === true;

/** The sound of a user preset, with its samples among the project's. */
export async function loadUserPresetSound(presetId: string, projectId: string): Promise<TrackInstrumentSourceUpdate> {
  const loaded = await applyUserPresetToTrack(presetId, projectId);
  if (!loaded.ok) throw new EditDeviceValidationError(loaded.message, loaded.code);
  // A load can succeed without finding anything; that is reported like an unknown id.
  return loaded.value?.instrumentSource ?? refuseUnknownUserPreset(presetId);
}

function refuseUnknownUserPreset(presetId: string): never {
  throw new EditDeviceValidationError(`Unknown user preset: ${presetId}`, "ENTITY_NOT_FOUND");
}

/**
 * Without a requested kind, whatever the preset resolves to is accepted.
 */
function requireDeviceKind({ deviceKind: requested }: Assign, presetId: string, resolved: DeviceKind): void {
  if (!requested || requested === resolved) return;
  refuse(`Preset "${presetId}" resolves to deviceKind "${resolved}", not "${requested}"`);
}

/**
 * The return type `never` lets the compiler narrow after a call: past the check in
 * `resolveAssignOperation`, `key` is a string.
 */
function refuse(message: string): never {
  throw new EditDeviceValidationError(message, "INVALID_INPUT");
}
