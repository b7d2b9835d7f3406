export {
  defaultInstrumentSource,
  type InstrumentSound,
  initSynthSound,
  isInstrumentSourceModified,
} from "./instrumentSound.ts";
export { KEY_NAMES, SCALES, type Scale } from "./keysAndScales.ts";
export { findGridValue, GRID_VALUES, TIME_SIGNATURE_OPTIONS } from "./metersAndGrids.ts";
