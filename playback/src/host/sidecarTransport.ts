import type {
  AudioHostError,
  PlaybackPlan,
  PlaybackPlanEnvelope,
  SIDECAR_COMMAND_TYPES,
  SidecarAnalyzeOfflineRequest,
  SidecarEventLine,
  SidecarRenderOfflineRequest,
  SidecarRequests,
} from "@corvane/agent";

/** An answer as the page gets it; events come the same way. */
export type SidecarMessage = SidecarSuccessResponse | SidecarErrorResponse | SidecarEventLine;

interface SidecarSuccessResponse {
  id: string;
  ok: true;
  /** The type of the request that is answered. */
  type: string;
  payload: unknown;
}

interface SidecarErrorResponse {
  id: string;
  ok: false;
  type: "error";
  error: AudioHostError;
}

export type SidecarTransportChannel = "message" | "diagnostics" | "error" | "close";

/** The road from the page to an audio host: the one that the main process keeps, or one inside the page. */
export interface SidecarTransport {
  on(channel: SidecarTransportChannel, listener: (value: unknown) => void): void;
  off(channel: SidecarTransportChannel, listener: (value: unknown) => void): void;
  /** Done once the request is handed over. Answers arrive later, as messages. */
  send(request: PageRequest): Promise<void>;
  close(): Promise<void>;
}

/** What every operation of the host's client answers: a refusal is an answer, too. */
export type SidecarRpcResult<Payload = unknown> = { ok: true; payload: Payload } | { ok: false; error: AudioHostError };

/** Plans and setups leave the page whole; it is the main process that puts the long ones into files. */
interface WholeMembers {
  install_playback_plan: { plan: PlaybackPlan } & PlaybackPlanEnvelope;
  replace_playback_plan: { plan: PlaybackPlan } & PlaybackPlanEnvelope;
  render_offline: SidecarRenderOfflineRequest;
  analyze_offline: SidecarAnalyzeOfflineRequest;
}

/** The requests that the page may make. */
export type PageRequestType = (typeof SIDECAR_COMMAND_TYPES)[number];

/** What a request holds beside its id and type. */
export type PageRequestMembers<Type extends PageRequestType> = Type extends keyof WholeMembers
  ? WholeMembers[Type]
  : SidecarRequests[Type]["members"];

export type PageRequest<Type extends PageRequestType = PageRequestType> = {
  [Each in Type]: { id: string; type: Each } & PageRequestMembers<Each>;
}[Type];
