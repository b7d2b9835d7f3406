import {
  DEVICE_PARAMETER_PATHS,
  type DeviceKind,
  getParamSpecById,
  lookupInstrumentParamSpec,
} from "@corvane/sound-catalog";
import type { z } from "zod";

// A device parameter is addressed as "instrument.<device>.<path inside the device>".

export const DEVICE_KINDS = Object.freeze(["synth", "sampler", "drums"] as const satisfies DeviceKind[]);

export function deviceKindFromPath(path: string): DeviceKind | undefined {
  return DEVICE_KINDS.find((kind) => path.startsWith(prefixOf(kind)));
}

/** "filter.cutoffHz" is clear without what stands before it; what may mean several parameters stays as it is. */
export function fullDevicePath(path: string): string {
  const end = `.${path}`.toLowerCase();
  const [meant, ...others] = DEVICE_PARAMETER_PATHS.filter((full) => `.${full}`.toLowerCase().endsWith(end));
  return meant && others.length === 0 ? meant : path;
}

export function relativeParamFromPath(path: string, deviceKind: DeviceKind): string {
  return path.slice(prefixOf(deviceKind).length);
}

/** Says nothing about a path that no parameter has. */
export function validateNumericDeviceParam(
  path: string,
  value: unknown,
  context: z.RefinementCtx,
  issuePath: readonly PropertyKey[],
): void {
  if (typeof value !== "number") return;
  const deviceKind = deviceKindFromPath(path);
  const spec =
    (deviceKind && lookupInstrumentParamSpec(deviceKind, relativeParamFromPath(path, deviceKind))) ??
    getParamSpecById(path);
  if (!spec || (value >= spec.min && value <= spec.max)) return;
  context.addIssue({
    code: "custom",
    message: `Param ${path} value ${value} outside [${spec.min}, ${spec.max}]`,
    path: [...issuePath],
  });
}

function prefixOf(deviceKind: DeviceKind): string {
  return `instrument.${deviceKind}.`;
}
