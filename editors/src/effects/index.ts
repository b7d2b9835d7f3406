export { ADD_EFFECT_OPTIONS } from "./adding/addEffectOptions.ts";
export { DeviceView } from "./rack/DeviceView.tsx";
