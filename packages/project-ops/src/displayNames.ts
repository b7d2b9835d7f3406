// Tracks and clips are addressed by their names, so a name is unique: a track's in its project, a clip's on its track.
import { ProjectOpError } from "./errors.ts";
import type { ClipRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";

/**
 * Two names are the same when their keys are: "  Bass " and "BASS" both have the key "bass",
 * though each keeps its own case for display.
 */
export interface NormalizedDisplayName {
  /** As it is stored and shown. */
  readonly display: string;
  /** As it is compared. */
  readonly key: string;
}

export type DisplayNameErrorCode = "EMPTY_NAME" | "UNKNOWN_NAME" | "AMBIGUOUS_NAME" | "NAME_COLLISION";

/** Ends every message, for most of them are read by the agent. */
export const REINSPECT_GUIDANCE = "Re-inspect the project and use the current unique display name.";

const EMPTY_NAME_MESSAGE = `Display name is empty after trim. ${REINSPECT_GUIDANCE}`;

/**
 * Undefined stands for what can't be a name: no string, or nothing left after the trim. Composing
 * to NFC makes an accented letter equal whether it came as one character or as letter plus accent.
 * Inner spaces stay, so "Bass  2" with two spaces is another name than "Bass 2".
 */
export function normalizeDisplayName(value: unknown): NormalizedDisplayName | undefined {
  if (typeof value !== "string") return undefined;
  const display = value.trim().normalize("NFC");
  return display === "" ? undefined : { display, key: display.toLowerCase() };
}

export function assertDisplayName(value: unknown): NormalizedDisplayName {
  const name = normalizeDisplayName(value);
  if (!name) throw new ProjectOpError(EMPTY_NAME_MESSAGE, "EMPTY_NAME");
  return name;
}

/** Names that are taken, for whoever gives many: a list would be read anew for each. */
export class NamesInUse {
  /**
   * A count and not a mere set, for the given names may hold duplicates: with "Bass" and "bass"
   * added, one delete leaves the key taken.
   */
  readonly #countsByKey = new Map<string, number>();
  /** By the key of a stem, a number up to which all of its names are taken. */
  readonly #numbersTaken = new Map<string, number>();

  constructor(names: Iterable<unknown>) {
    for (const name of names) this.add(name);
  }

  /**
   * Takes a key that is already normalized, unlike `add` and `delete`, which take the name itself.
   * A name with capitals would not be found here.
   */
  has(key: string): boolean {
    return this.#countsByKey.has(key);
  }

  add(name: unknown): void {
    const key = normalizeDisplayName(name)?.key;
    if (key !== undefined) this.#countsByKey.set(key, (this.#countsByKey.get(key) ?? 0) + 1);
  }

  /** Of several that have the name, one gives it up. */
  delete(name: unknown): void {
    const key = normalizeDisplayName(name)?.key;
    const count = key === undefined ? undefined : this.#countsByKey.get(key);
    if (key === undefined || count === undefined) return;
    if (count > 1) this.#countsByKey.set(key, count - 1);
    else this.#countsByKey.delete(key);
    // Freeing a numbered name has to lower its stem's mark, or the next search would start past
    // the gap. Where 2 to 4 are taken and the mark is 4, deleting "Bass 3" makes it min(4, 2) = 2,
    // so the search starts at 3. It stays at 1 or above, as numbering starts at 2.
    const [, stem = "", number] = /^(.*) (\d+)$/s.exec(key) ?? [];
    const taken = this.#numbersTaken.get(stem);
    if (taken !== undefined) this.#numbersTaken.set(stem, Math.max(1, Math.min(taken, Number(number) - 1)));
  }

  /** The first comes without a number, so the second is 2. */
  firstFreeNumberedName(stem: string): string {
    // Starts after the mark instead of at 2, so many copies of one name don't walk through the
    // same numbers again. With "Bass 2" in use, the first call tries 2, returns "Bass 3" and
    // stores 2.
    const stemKey = stem.toLowerCase();
    let number = (this.#numbersTaken.get(stemKey) ?? 1) + 1;
    while (this.has(`${stemKey} ${number}`)) number += 1;
    // The returned name isn't reserved: the mark stops just before it, and until the caller adds
    // it, a second call gives the same one.
    this.#numbersTaken.set(stemKey, number - 1);
    return `${stem} ${number}`;
  }
}

type ExistingNames = readonly unknown[] | NamesInUse;

/**
 * An instance passes through as it is, so its marks last from call to call; a list is counted
 * anew.
 */
const inUse = (names: ExistingNames) => (names instanceof NamesInUse ? names : new NamesInUse(names));

/** The base itself when it is free; otherwise numbered, after any number that it has: "Bass 2" becomes "Bass 2 2". */
export function firstAvailableDisplayName(base: unknown, existingNames: ExistingNames): string {
  const { display, key } = assertDisplayName(base);
  const names = inUse(existingNames);
  return names.has(key) ? names.firstFreeNumberedName(display) : display;
}

/** The same for a copy, whose number takes the place of the source's: "Bass 2" becomes "Bass 3". */
export function nextCopyDisplayName(source: unknown, existingNames: ExistingNames): string {
  const { display, key } = assertDisplayName(source);
  const names = inUse(existingNames);
  // A copy keeps the source's name where that is free.
  if (!names.has(key)) return display;
  // The number goes only if text and whitespace stand before it: "Bass2" and "7" stay whole and
  // become "Bass2 2" and "7 2". Counting starts at 2 and not at the source's number, so a copy of
  // "Bass 7", when that alone is in use, is "Bass 2".
  const stem = /^(.*\S)\s+\d+$/.exec(display)?.[1] ?? display;
  return names.firstFreeNumberedName(stem);
}

type DisplayNameAvailability =
  | { readonly ok: true; readonly name: NormalizedDisplayName }
  | { readonly ok: false; readonly code: "EMPTY_NAME"; readonly message: string }
  | {
      readonly ok: false;
      readonly code: "NAME_COLLISION";
      readonly message: string;
      readonly suggestion: string;
      readonly name: NormalizedDisplayName;
    };

export function checkDisplayNameAvailable(requested: unknown, existingNames: ExistingNames): DisplayNameAvailability {
  const name = normalizeDisplayName(requested);
  if (!name) return { ok: false, code: "EMPTY_NAME", message: EMPTY_NAME_MESSAGE };
  const names = inUse(existingNames);
  if (!names.has(name.key)) return { ok: true, name };
  const suggestion = firstAvailableDisplayName(name.display, names);
  const message = `Display name already exists: ${name.display}. First available suggestion: ${suggestion}. ${REINSPECT_GUIDANCE}`;
  return { ok: false, code: "NAME_COLLISION", message, suggestion, name };
}

export function unwrapDisplayNameAvailability(
  availability: DisplayNameAvailability,
): Extract<DisplayNameAvailability, { ok: true }> {
  if (availability.ok) return availability;
  // Only a collision carries a suggestion; for an empty name there is nothing to number.
  const suggestion = "suggestion" in availability ? availability.suggestion : undefined;
  throw new ProjectOpError(availability.message, availability.code, suggestion);
}

export function trackNames(snapshot: EngineProjectSnapshot, exceptTrackId?: string): string[] {
  return snapshot.tracks.filter(({ id }) => id !== exceptTrackId).map(({ name }) => name);
}

/** Leave out the track that gets the name, so that it may change no more than its case. */
export function requireUniqueTrackName(
  snapshot: EngineProjectSnapshot,
  requested: unknown,
  exceptTrackId?: string,
): NormalizedDisplayName {
  return requireAvailable(requested, trackNames(snapshot, exceptTrackId));
}

export function requireAvailable(requested: unknown, existingNames: ExistingNames): NormalizedDisplayName {
  return unwrapDisplayNameAvailability(checkDisplayNameAvailable(requested, existingNames)).name;
}

type DisplayNameMatch<Entity> =
  | { readonly kind: "empty" }
  | { readonly kind: "none" }
  | { readonly kind: "one"; readonly entity: Entity }
  | { readonly kind: "many"; readonly entities: readonly Entity[] };

export function matchDisplayName<Entity extends { readonly name: string }>(
  entities: readonly Entity[],
  requested: unknown,
): DisplayNameMatch<Entity> {
  const wanted = normalizeDisplayName(requested);
  if (!wanted) return { kind: "empty" };
  // Stored names are normalized as well, so one that was stored untrimmed or in another case still
  // matches, and two can match at once. A stored name that is empty has no key and matches
  // nothing.
  const matching = entities.filter(({ name }) => normalizeDisplayName(name)?.key === wanted.key);
  if (matching.length > 1) return { kind: "many", entities: matching };
  return matching[0] ? { kind: "one", entity: matching[0] } : { kind: "none" };
}

/** The names that were asked for, as they were given. */
interface TrackSelector {
  readonly trackName: string;
}
interface ClipSelector extends TrackSelector {
  readonly clipName: string;
}

type NameResolution<Entity, Selector> =
  | { readonly ok: true; readonly entity: Entity; readonly displayName: string }
  | {
      readonly ok: false;
      readonly code: Exclude<DisplayNameErrorCode, "NAME_COLLISION">;
      readonly message: string;
      readonly selector: Selector;
    };

export function resolveTrackByName<Track extends Pick<TrackRecord, "name">>(
  tracks: readonly Track[],
  trackName: unknown,
): NameResolution<Track, TrackSelector> {
  const selector = { trackName: givenText(trackName) };
  return resolve("track", tracks, trackName, selector.trackName.trim(), selector);
}

export function resolveClipByName<
  Track extends Pick<TrackRecord, "id" | "name">,
  Clip extends Pick<ClipRecord, "trackId" | "name">,
>(
  tracks: readonly Track[],
  clips: readonly Clip[],
  names: { readonly trackName?: unknown; readonly clipName?: unknown },
): NameResolution<Clip, ClipSelector> {
  const selector = { trackName: givenText(names.trackName), clipName: givenText(names.clipName) };
  const track = resolveTrackByName(tracks, names.trackName);
  // A failed track ends the search before the clip's name is looked at. Its selector is replaced,
  // so that the caller gets both names back.
  if (!track.ok) return { ...track, selector };
  // The same clip name on another track doesn't count, neither as a match nor in the list that a
  // refusal gives.
  const onTrack = clips.filter(({ trackId }) => trackId === track.entity.id);
  // Undefined for an empty clip name, but then it reaches no message, since `resolve` has a text
  // of its own for that case.
  const clipName = normalizeDisplayName(names.clipName)?.display;
  return resolve("clip", onTrack, names.clipName, `${clipName} on track ${track.displayName}`, selector);
}

export function unwrapNameResolution<Entity, Selector>(
  resolution: NameResolution<Entity, Selector>,
): Extract<NameResolution<Entity, Selector>, { ok: true }> {
  if (resolution.ok) return resolution;
  throw new ProjectOpError(resolution.message, resolution.code);
}

function givenText(value: unknown): string {
  return typeof value === "string" ? value : "";
}

const MAX_LISTED_NAMES = 20;

function listNames(entities: readonly { readonly name: string }[]): string {
  // Of 25 names the first 20 are shown, then an ellipsis; with 20 or fewer there is no ellipsis.
  const names = entities.slice(0, MAX_LISTED_NAMES).map(({ name }) => name);
  return `There are: ${names.join(", ") || "none"}${entities.length > names.length ? ", …" : ""}.`;
}

/**
 * `requested` decides the match, while `wanted` serves only the messages, where a clip's also
 * names the track.
 */
function resolve<Entity extends { readonly name: string }, Selector>(
  noun: "track" | "clip",
  entities: readonly Entity[],
  requested: unknown,
  wanted: string,
  selector: Selector,
): NameResolution<Entity, Selector> {
  const failure = (code: "EMPTY_NAME" | "UNKNOWN_NAME" | "AMBIGUOUS_NAME", fault: string) =>
    ({ ok: false, code, message: `${fault} ${REINSPECT_GUIDANCE}`, selector }) as const;

  const match = matchDisplayName(entities, requested);
  switch (match.kind) {
    case "one":
      return { ok: true, entity: match.entity, displayName: match.entity.name };
    case "empty":
      return failure("EMPTY_NAME", `${noun === "track" ? "Track" : "Clip"} name is empty after trim.`);
    case "none":
      return failure("UNKNOWN_NAME", `Unknown ${noun} name: ${wanted}. ${listNames(entities)}`);
    case "many":
      return failure(
        "AMBIGUOUS_NAME",
        `Ambiguous ${noun} name: ${wanted}. ${match.entities.length} ${noun}s match after normalization.`,
      );
  }
}
