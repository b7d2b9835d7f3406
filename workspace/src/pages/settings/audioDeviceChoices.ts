/*
 * Turns the audio host's device lists into what the selects show. One function builds the device
 * options, the other works out the sample rates of the output in use and whether the chosen rate
 * fits it. Both are pure, so they can be called on each render.
 */
import type { AudioDeviceInfo } from "@corvane/agent";
import type { SettingsSelectOption } from "@corvane/page/settings";

export const ONLY_IN_DESKTOP = "Audio I/O is only available in Corvane Desktop";

/** A device that has been unplugged stays chosen, and is shown by its id. */
export function deviceOptions(
  devices: readonly AudioDeviceInfo[],
  chosenId: string | null,
): readonly SettingsSelectOption[] {
  // With devices "a" and "b", a chosen "c" is missing and gets its own option after "System
  // Default". A null choice is the system default and can't be missing.
  const isMissing = chosenId !== null && !devices.some(({ id }) => id === chosenId);
  return [
    { value: "", label: "System Default" },
    ...(isMissing ? [{ value: chosenId, label: chosenId }] : []),
    ...devices.map(({ id, name, isDefault }) => ({ value: id, label: isDefault ? `${name} (Default)` : name })),
  ];
}

interface SampleRateRequest {
  readonly outputDevices: readonly AudioDeviceInfo[];
  readonly outputDeviceId: string | null;
  readonly sampleRate: number | null;
  readonly loaded: boolean;
}

interface SampleRateChoices {
  readonly supportedSampleRates: readonly number[];
  readonly matchDeviceLabel: string;
  readonly sampleRateUnsupported: boolean;
}

/**
 * A chosen rate counts as unsupported only once the devices are loaded; before that the empty list
 * would put a warning on every fixed rate. A null rate means matching the device and is not
 * checked.
 */
export function deriveSampleRateChoices(request: SampleRateRequest): SampleRateChoices {
  const { outputDevices, outputDeviceId, sampleRate, loaded } = request;
  // With a chosen id just that device counts, and there is no fallback to the default one. If it
  // is unplugged, the supported rates are empty and the label has no rate in it.
  const device = outputDevices.find(({ id, isDefault }) => (outputDeviceId ? id === outputDeviceId : isDefault));
  const supportedSampleRates = device?.supportedSampleRates ?? [];
  return {
    supportedSampleRates,
    matchDeviceLabel: device?.currentSampleRate
      ? `Match device (${formatKilohertz(device.currentSampleRate)})`
      : "Match device",
    sampleRateUnsupported: sampleRate !== null && loaded && !supportedSampleRates.includes(sampleRate),
  };
}

/** `"44.1 kHz"` */
export const formatKilohertz = (rate: number): string => `${Math.round(rate / 100) / 10} kHz`;
