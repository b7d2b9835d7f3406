import type { PlaybackPlanAppliedPayload } from "../plan/envelope.ts";
import type { SidecarDiagnostics } from "./diagnostics.ts";

/** Every event that reaches the page, by its name. */
export interface SidecarEvents {
  diagnostics: SidecarDiagnostics;
  playback_plan_applied: PlaybackPlanAppliedPayload;
  sidecar_exited: SidecarExitedPayload;
  sidecar_restarted: SidecarRestartedPayload;
}

export type SidecarEventName = keyof SidecarEvents;

export type SidecarEvent<Name extends SidecarEventName = SidecarEventName> = {
  [Each in Name]: { type: "event"; event: Each; payload: SidecarEvents[Each] };
}[Name];

/** An event as it comes from the host. One of a name unknown here is passed on unchanged. */
export interface SidecarEventLine {
  type: "event";
  event: string;
  payload: unknown;
}

/** Made by the main process when the host has gone. */
export interface SidecarExitedPayload {
  /** Rises with every host that is started. */
  generation: number;
  /** A new host will be started. */
  recoverable: boolean;
  attempt: number;
  maxAttempts: number;
  retryInMs: number | null;
}

/** Made by the main process once a new host has got back what the old one had. */
export interface SidecarRestartedPayload {
  generation: number;
  replayed: { device: boolean; configure: boolean; playbackPlan: boolean };
}
