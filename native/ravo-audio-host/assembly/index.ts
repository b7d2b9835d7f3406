// The engine's innermost loops, in the language of https://www.assemblyscript.org: TypeScript's own syntax, but with the
// types of the processor. They work on memory that the engine shares with them, at the addresses it gives them, and
// keep nothing. `node native/ravo-audio-host/assembly/build.ts` makes core.wasm of them.
export { add, blend, copy, fade, hold, measure, place, silence, sumOf, widen } from "./blocks";
export { addSwinging, feedSwinging } from "./swing";
export { diffuse } from "./diffuse";
export { filter } from "./filter";
export { interpolate } from "./interpolate";
export { listen } from "./listen";
export { peakBetween } from "./peakBetween";
export { reverberate } from "./reverberate";
export { drawPair, drawWave, filterVoice, releaseVoice } from "./synth";
export { transform } from "./transform";
export { turnDown } from "./turnDown";
export { weigh } from "./weigh";
