export {
  historyMeterOf,
  normalizeHistoryMeter,
  readHistoryMeter,
  reencodeNotes,
  withHistoryMeter,
} from "./historyMeter.ts";
export { type AskedRestore, bringsOnlyTracks, isKeptStep, type KeptStep } from "./keptStep.ts";
export { mergeHistorySteps } from "./mergeHistorySteps.ts";
export { placeBesideOthers } from "./placeBesideOthers.ts";
export type { HistoryDirection } from "./planHistoryRestore.ts";
export { isRevertible, planInverseOn } from "./planInverse.ts";
export { hasOnlyMoved } from "./planTracks.ts";
export { type HistoryRestoreRequest, planRestoreRequest } from "./restoreRequest.ts";
export type { NotesSince } from "./stepOnPresent.ts";
export { editsTakenBackBy, idTakingBack, MOST_NAMED } from "./takenBackName.ts";
export { uncoveredFades } from "./uncoveredFades.ts";
