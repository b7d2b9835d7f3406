export {
  describeEngineHealth,
  type EngineActivityReadout,
  isEngineHealthError,
  useEngineActivityReadout,
} from "./bar/engineActivity.ts";
export { ReservedWidthNumber } from "./bar/ReservedWidthNumber.tsx";
export { reportTransportCommandOutcome } from "./bar/reportTransportCommandOutcome.ts";
export { TransportBar } from "./bar/TransportBar.tsx";
export { playOrStop, transportCommandBehaviours } from "./bar/transportCommands.ts";
export { formatBeatRangeLabel } from "./bar/transportTexts.ts";
export { useTransportBarControls } from "./bar/useTransportBarControls.ts";
export {
  acquireSharedPlayback,
  getTransportCommandSnapshot,
  releaseSharedPlayback,
  runTransportCommand,
  stopTransportPlayback,
} from "./commands/sharedTransport.ts";
export type { TransportCommand, TransportCommandResult } from "./commands/transportCommand.ts";
export { applyDesktopAudioIoPreferences } from "./controls/applyDesktopAudioIoPreferences.ts";
export { initPlaybackEngine } from "./engine/initPlaybackEngine.ts";
export {
  ensureProjectSamplerInstrumentsOnce,
  formatMissingInstrumentsMessage,
  getProjectSamplerInstrumentStatus,
  listAwaitedInstruments,
  waitForAskedInstruments,
  withListedNames,
} from "./run/samplerReadiness.ts";
