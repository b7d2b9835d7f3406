export { createCanonicalMidiUint8Array, type MidiKey, type MidiTrackFacts, writeMidiKeys } from "./canonicalMidi.ts";
export { diskFailureMessage } from "./diskFailure.ts";
export { assetIdForClip, hasNotes, listExportableStemTrackIds, listUnheardTrackIds } from "./exportableContent.ts";
export { evaluateExportReadiness } from "./exportReadiness.ts";
export { boundReadinessMissingAssetIds, validateExportReadinessBinding } from "./readinessBinding.ts";
