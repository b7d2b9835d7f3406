import type { EffectLayoutTable } from "../engine/effectLayout.ts";
import { AudioSidecarError } from "./sidecarError.ts";

/** The version of every engine configuration, command batch and playback plan. */
export const AUDIO_ENGINE_ABI_VERSION = 4;
/** The version of the line protocol that the studio speaks. */
export const SIDECAR_PROTOCOL_VERSION = 2;

/** The host runs from its sources, so a stale one means stale packages. */
export const AUDIO_HOST_REBUILD_COMMAND = "npm ci";

/** The host's answer to "version", the first request after every start. */
export interface SidecarVersionPayload {
  hostVersion: string;
  engineAbiVersion: number;
  protocolVersion: number;
  minimumProtocolVersion: number;
  maximumProtocolVersion: number;
  backendMode: "native";
  platform: string;
  arch: string;
  effectLayout?: EffectLayoutTable;
}

type ProtocolRange = Partial<Pick<SidecarVersionPayload, "minimumProtocolVersion" | "maximumProtocolVersion">>;

/** Nothing when the host speaks the client's protocol, or doesn't say which ones it speaks. */
export function sidecarProtocolMismatchMessage(
  { minimumProtocolVersion: min, maximumProtocolVersion: max }: ProtocolRange,
  needed: number = SIDECAR_PROTOCOL_VERSION,
): string | undefined {
  const speaks = `ravo-audio-host speaks protocol ${min}-${max}, but Studio needs protocol ${needed}.`;
  if (max !== undefined && needed > max) {
    return `${speaks} The audio host binary is older than Studio; rebuild it with \`${AUDIO_HOST_REBUILD_COMMAND}\`.`;
  }
  if (min !== undefined && needed < min) {
    return `${speaks} The audio host binary is newer than Studio; rebuild Studio from the same checkout.`;
  }
  return undefined;
}

export function assertEngineAbiSupported({ engineAbiVersion }: Pick<SidecarVersionPayload, "engineAbiVersion">): void {
  if (engineAbiVersion === AUDIO_ENGINE_ABI_VERSION) return;
  throw new AudioSidecarError(
    "unsupported_version",
    `ravo-audio-host engineAbiVersion ${engineAbiVersion} does not match expected ${AUDIO_ENGINE_ABI_VERSION}`,
  );
}

export function assertProtocolVersionSupported(version: ProtocolRange): void {
  const message = sidecarProtocolMismatchMessage(version);
  if (message !== undefined) throw new AudioSidecarError("unsupported_version", message);
}
