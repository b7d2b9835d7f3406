/*
 * Groups the names of requests by subject and joins the groups into one list. Each group is
 * checked against the known request types, so a misspelt name fails to compile, yet it keeps its
 * exact names for types derived from it.
 */
import type { SidecarRequestType } from "./requests.ts";

// What the studio page can cause through its channels, and "shutdown". The other requests are the main process's own.

export const SIDECAR_HOST_COMMAND_TYPES = [
  "version",
  "open_device",
  "list_output_devices",
  "list_input_devices",
  "diagnostics",
  "request_diagnostics",
  "start_calibration",
  "stop_calibration",
  "shutdown",
] as const satisfies readonly SidecarRequestType[];

export const SIDECAR_ENGINE_COMMAND_TYPES = [
  "configure",
  "command_batch",
] as const satisfies readonly SidecarRequestType[];

export const SIDECAR_SAMPLE_ASSET_COMMAND_TYPES = [
  "register_sample_asset",
  "unregister_sample_asset",
] as const satisfies readonly SidecarRequestType[];

export const SIDECAR_OFFLINE_COMMAND_TYPES = [
  "render_offline",
  "analyze_offline",
  "cancel_analyze_offline",
] as const satisfies readonly SidecarRequestType[];

export const SIDECAR_PLAYBACK_PLAN_COMMAND_TYPES = [
  "install_playback_plan",
  "replace_playback_plan",
  "clear_playback_plan",
] as const satisfies readonly SidecarRequestType[];

/**
 * The type checks cover names that are listed, not request types left out, so a new group must be
 * spread in here as well.
 */
export const SIDECAR_COMMAND_TYPES = [
  ...SIDECAR_HOST_COMMAND_TYPES,
  ...SIDECAR_ENGINE_COMMAND_TYPES,
  ...SIDECAR_SAMPLE_ASSET_COMMAND_TYPES,
  ...SIDECAR_OFFLINE_COMMAND_TYPES,
  ...SIDECAR_PLAYBACK_PLAN_COMMAND_TYPES,
] as const;
