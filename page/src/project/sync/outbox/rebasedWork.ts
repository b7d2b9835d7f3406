/*
 * Tells the user what became of edits that met those of another device, in notices that merge all
 * parts with the same fate. Most lists of a report go straight through `tell`, which posts one
 * notice for a list and none for an empty one. Lost work takes a longer way: it gathers in a list
 * that all calls share, and a timer tells it by kind. Dropped operations have a notice of their
 * own, which states one reason for all of them.
 */
import type { DroppedOperation, InstrumentReplacement, LostWork, RebasedWork, SavedEntity } from "@corvane/agent";
import type { OperationTargetKind } from "@corvane/project-ops";
import { soundNamePort } from "../../../appState/ports.ts";
import { postHistoryNotice } from "../../core/history/historyNotice.ts";
import { getOpQueueStore } from "../../core/store/opQueueStore.ts";

/**
 * Lists that the report leaves out count as empty, so a caller passes just what applies. When the
 * promise resolves, notices of lost work may still be up to two seconds away; the others have been
 * posted.
 */
export async function reportRebasedWork(
  projectId: string,
  { droppedOperations, undoneClientOpIds, ...saved }: RebasedWork,
): Promise<void> {
  // Comes before the wait for the store, so a refresh that fails can't keep this notice back.
  showDroppedOperationsNotice(droppedOperations);
  // The page's copy of the outbox still has them.
  if (droppedOperations || undoneClientOpIds) await getOpQueueStore().refreshDurableEntries(projectId);
  const { returnedTracks = [], returnedClips = [], returnedLanes = [] } = saved;
  const { keptTracks = [], keptClips = [], keptLanes = [], keptEffects = [], goneLanes = [], ownTracks = [] } = saved;
  const isBack = "was deleted on another device, and is back because of";
  tell(returnedTracks, (name) => `The track ${name} ${isBack} your work on it`);
  tell(returnedClips, (name) => `The clip ${name} ${isBack} your work on it`);
  tell(returnedLanes, (name) => `Automation of ${name} ${isBack} your new points`);
  tell(keptTracks, (name) => `The track ${name} wasn't deleted: another device has worked on it since`);
  tell(keptClips, (name) => `The clip ${name} wasn't deleted: it has new notes from another device`);
  tell(keptLanes, (name) => `Automation of ${name} wasn't deleted: it has new points from another device`);
  tell(keptEffects, (name) => `An effect of ${name} wasn't removed: another device has automated it since`);
  tell(
    goneLanes,
    (name) => `Automation of ${name} from another device was deleted: it moved the instrument that you have replaced`,
  );
  const { goneClips = [], replacedInstruments = [], lostInstruments = [] } = saved;
  tell(
    goneClips,
    (name) =>
      `You have deleted ${name}, which another device has cut meanwhile. Undo that to get it back as it was cut`,
  );
  // In both kinds of replacement `former` is the sound that gave way and `present` the one in its
  // place. Here the other device's choice gave way, below it is the user's own.
  tell(
    replacedInstruments,
    (name) =>
      `You have replaced an instrument that another device has set: ${name}. Undo your choice, or choose the other one again, to get it back`,
    nameReplaced,
  );
  // Split by `isSetUp` because the way back differs: a sound that was merely chosen can be chosen
  // again, while one that was set up needs an undo on the other device. A mixed list gives two
  // notices.
  tell(
    lostInstruments.filter(({ isSetUp }) => !isSetUp),
    (name) => `Another device has replaced an instrument that you had chosen: ${name}. Choose it again to get it back`,
    nameReplaced,
  );
  tell(
    lostInstruments.filter(({ isSetUp }) => isSetUp),
    (name) =>
      `Another device has replaced an instrument that you had set up: ${name}. Only an undo there brings your sound back`,
    nameReplaced,
  );
  const { hiddenNotes = [], hiddenNotesOfOthers = [] } = saved;
  const { lostTrims = [], coveredMoves = [], shiftedMoves = [], lostEnds = [], lostCuts = [] } = saved;
  const { lostUndos = [], lostWork = [] } = saved;
  tell(
    hiddenNotes,
    (name) =>
      `New notes of yours in ${name} are hidden: another device has cut off that part. Make the clip longer to see them`,
  );
  tell(
    hiddenNotesOfOthers,
    (name) =>
      `${name} has new notes from another device in the part that you have cut off. Make the clip longer to see them`,
  );
  tell(
    lostTrims,
    (name) => `${name} isn't as short as you made it: another device has cut it. Trim the new parts again`,
  );
  tell(
    coveredMoves,
    (name) =>
      `${name} is shorter than when you moved it: another device had put something over a part of it. Draw its edge out to get that back`,
  );
  tell(
    shiftedMoves,
    (name) =>
      `${name} plays earlier or later than when you moved it: another device had moved it, too. Trim its start, or move it again`,
  );
  tell(
    lostEnds,
    (name) =>
      `${name} isn't trimmed as you had it: another device has changed the same place. Trim it again to get yours back`,
  );
  tell(lostCuts, (name) => `Your cut in ${name} is gone: another device has made the clip shorter there`);
  tell(lostUndos, (name) => `Your undo or redo in ${name} was left out: another device has changed the same since`);
  // The one list here that isn't told at once.
  tellLostWork(lostWork);
  tell(ownTracks, (name) => `What you added is on the new track ${name}: another device has used its place`);
}

const ONLY_THERE = "Only an undo there brings yours back";

/**
 * The record type asks for a text for each kind, so a new kind of lost work doesn't compile until
 * it has one here.
 */
const LOST_WORK: Readonly<Record<LostWork["kind"], (name: string) => string>> = {
  notes: (name) => `Another device has changed or deleted notes in ${name} that you had changed. ${ONLY_THERE}`,
  effect: (name) => `Another device has removed or reset an effect of ${name} that you had set. ${ONLY_THERE}`,
  automation: (name) =>
    `Another device has replaced or deleted automation of ${name} that you had drawn. ${ONLY_THERE}`,
  tempo: (name) => `Another device has replaced the tempo that you had set: ${name}. Set it again to get it back`,
  timeSignature: (name) =>
    `Another device has replaced the time signature that you had set: ${name}. Set it again to get it back`,
};

/** Whoever was without a connection sends one edit after the other. */
const LOST_TOGETHER_MS = 2000;

/**
 * Doubles as the sign that a timer is running: it is filled from the first loss until that timer
 * tells it.
 */
const lostLately: LostWork[] = [];

function tellLostWork(lost: readonly LostWork[]): void {
  // Has to look at the list before the push below, or no timer would ever start. Later losses
  // don't put the timer off: with losses at 0, 1.5 and 2.5 seconds, the first two are told
  // together at 2, and the third starts a new wait.
  if (lostLately.length === 0 && lost.length > 0) setTimeout(tellLostLately, LOST_TOGETHER_MS);
  lostLately.push(...lost);
}

function tellLostLately(): void {
  // `splice(0)` empties the list as it reads it, so nothing is told twice and the next loss starts
  // a timer again.
  const byKind = Map.groupBy(lostLately.splice(0), ({ kind }) => kind);
  for (const [kind, lost] of byKind) tell(lost, LOST_WORK[kind]);
}

/**
 * Brings its own quotation marks, as the default naming in `tell` does, so the message texts add
 * none. Replacements merge if the whole text is equal: the same sounds on two differently named
 * tracks stay apart.
 */
function nameReplaced({ name, former, present }: InstrumentReplacement): string {
  const soundName = soundNamePort.read();
  return `“${soundName(former)}” on “${name}” (now “${soundName(present)}”)`;
}

/**
 * Counts the names in a list. `tell` puts one more name in front of its list.
 */
const MAX_NAMED = 5;

/** In one notice: after a long day without a connection, one for each would cover the song, and be gone before it is read. */
function tell<Part extends SavedEntity>(
  parts: readonly Part[],
  about: (name: string) => string,
  nameOf: (part: Part) => string = ({ name }) => `“${name}”`,
): void {
  // Merges by the text shown, not by id, and keeps the order of first appearance: Verse, Chorus,
  // Verse gives Verse first and Chorus as the rest. An empty list leaves `first` undefined, and
  // nothing is posted.
  const [first, ...others] = [...new Set(parts.map(nameOf))];
  if (!first) return;
  // Brings the full stop that parts the two sentences, so the texts given as `about` must end
  // without one.
  const rest = others.length > 0 ? `. The same goes for ${listNames(others)}` : "";
  postHistoryNotice({ type: "info", message: `${about(first)}${rest}` });
}

function listNames(names: readonly string[]): string {
  const more = names.length - MAX_NAMED;
  // Cuts from two surplus names on, since "1 more" would take the place of the name it hides. Six
  // names are all listed; seven become five and "2 more".
  const listed = more > 1 ? [...names.slice(0, MAX_NAMED), `${more} more`] : names;
  return new Intl.ListFormat("en").format(listed);
}

/** The first kind that anything dropped names gives the reason. */
const REASONS: readonly (readonly [OperationTargetKind, string])[] = [
  ["track", "the track was deleted"],
  ["clip", "the clip was deleted"],
  ["automationLane", "the automation lane was deleted"],
  ["effect", "the effect was removed"],
  ["instrument", "the instrument was changed"],
  ["automationPoint", "the automation point was changed"],
];

export function showDroppedOperationsNotice(dropped: readonly DroppedOperation[] = []): void {
  if (dropped.length === 0) return;
  const kinds = new Set(dropped.flatMap(({ entityKinds }) => entityKinds));
  // The order of `REASONS` decides, not that of the operations: if an effect and a clip are named,
  // the clip's reason is given. Kinds that aren't listed there fall back on the first reason, the
  // deleted track.
  const [, reason] = REASONS.find(([kind]) => kinds.has(kind)) ?? REASONS[0];
  const parts = dropped.flatMap((each) => each.parts);
  // Equal names merge here, but the count in the message is of operations, so two changes may come
  // with a single name, or with none if no operation has parts.
  const names = new Set(parts.map(({ name, trackName }) => `“${name}”${trackName ? ` on “${trackName}”` : ""}`));
  const where = names.size > 0 ? `: ${listNames([...names])}` : "";
  const message = `${countedChanges(dropped.length)} couldn't be applied because ${reason} on another device${where}`;
  postHistoryNotice({ type: "warn", message });
}

export const countedChanges = (count: number): string => `${count} ${count === 1 ? "change" : "changes"}`;
