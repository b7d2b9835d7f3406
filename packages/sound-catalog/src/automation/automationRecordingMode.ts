/**
 * Lists the automation recording modes once, derives their type from that list and makes "read"
 * the default.
 */
export const AUTOMATION_RECORDING_MODES = ["read", "touch", "latch", "write"] as const;
export type AutomationRecordingMode = (typeof AUTOMATION_RECORDING_MODES)[number];

export const DEFAULT_AUTOMATION_RECORDING_MODE: AutomationRecordingMode = "read";
