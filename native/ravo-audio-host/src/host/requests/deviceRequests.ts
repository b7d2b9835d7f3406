/*
 * Answers requests about sound devices and the test tone. Opening and listing go to `device`,
 * while the tone is made by the engine and needs an open device to be heard. Numbers for opening
 * are refused when out of range; those for the tone are clamped instead.
 */
import {
  clampToneFrequency,
  clampToneGain,
  type OpenDeviceOptions,
  SIDECAR_ENGINE_MAX_BLOCK_SIZE,
  SIDECAR_ENGINE_MAX_SAMPLE_RATE,
  SIDECAR_ENGINE_MIN_SAMPLE_RATE,
} from "@corvane/agent/audioEngine";
import type { OutputDevice } from "../device/outputDevice.ts";
import { invalidRequest } from "../hostError.ts";
import type { EngineLink } from "../live/engineLink.ts";
import { type Members, numberMember, optional, textMember } from "../members.ts";
import type { Handlers } from "./handlers.ts";

type DeviceRequest =
  "open_device" | "list_output_devices" | "list_input_devices" | "start_calibration" | "stop_calibration";

/** The sound card, and a tone to hear whether it works. */
export function deviceRequests(device: OutputDevice, engine: EngineLink): Handlers<DeviceRequest> {
  return {
    open_device: (members) => device.open(openOptions(members)),
    list_output_devices: async () => ({ devices: await device.list("output") }),
    list_input_devices: async () => ({ devices: await device.list("input") }),

    start_calibration: async (members) => {
      const tone = {
        frequencyHz: clampToneFrequency(optional(numberMember, members, "frequencyHz")),
        gain: clampToneGain(optional(numberMember, members, "gain")),
      };
      // A device that is already open is kept as it is; otherwise one is opened without any
      // wishes, before the tone begins.
      if (!device.isOpen) await device.open({});
      await engine.ask("setCalibration", { enabled: true, ...tone });
      // The values after clamping, so that the caller learns what is really played.
      return tone;
    },
    stop_calibration: async () => {
      // Ends the tone only: the device stays open, even if the calibration opened it.
      await engine.ask("setCalibration", { enabled: false });
      return {};
    },
  };
}

function openOptions(members: Members): OpenDeviceOptions {
  const sampleRate = optional(numberMember, members, "sampleRate");
  const bufferFrames = optional(numberMember, members, "bufferFrames");
  assertWithin("sampleRate", sampleRate, SIDECAR_ENGINE_MIN_SAMPLE_RATE, SIDECAR_ENGINE_MAX_SAMPLE_RATE);
  assertWithin("bufferFrames", bufferFrames, 1, SIDECAR_ENGINE_MAX_BLOCK_SIZE);
  return { sampleRate, bufferFrames, deviceId: optional(textMember, members, "deviceId") };
}

function assertWithin(name: string, value: number | undefined, min: number, max: number) {
  // A missing value passes and stays undefined in the options. A fraction such as 44100.5 is
  // refused even within the range.
  if (value === undefined || (Number.isInteger(value) && value >= min && value <= max)) return;
  throw invalidRequest(`${name} must be a whole number between ${min} and ${max}`);
}
