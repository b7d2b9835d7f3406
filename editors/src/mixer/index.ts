export { PanSlider, VolumeSlider } from "./faders/GaugeSlider.tsx";
export { MixSection } from "./MixSection.tsx";
export { MasterVolumeControl } from "./master/MasterVolumeControl.tsx";
export { MetersInLine } from "./meters/MetersInLine.tsx";
export { TrackOutputMeter } from "./meters/TrackOutputMeter.tsx";
export { mixerToggleClassName } from "./strip/mixerToggleClassName.ts";
export { useTrackMixer } from "./strip/useTrackMixer.ts";
