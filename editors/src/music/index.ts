export { KEY_NAMES, SCALES, type Scale, TIME_SIGNATURE_OPTIONS } from "@corvane/agent-contracts";
export { findGridValue, GRID_VALUES, gridOptions } from "./gridValues.ts";
export {
  defaultInstrumentSource,
  type InstrumentSound,
  initSynthSound,
  isInstrumentSourceModified,
} from "./instrumentSound.ts";
