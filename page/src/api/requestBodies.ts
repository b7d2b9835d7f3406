import type { userSettingsRowSchema } from "@corvane/api-contracts";
import type { z } from "zod";

/** What a user can change of a project. Null takes a value away. */
export interface ProjectChanges {
  name?: string;
  description?: string | null;
  tags?: readonly string[] | null;
  tempo?: number | null;
  key?: string | null;
  scale?: string | null;
  timeSignature?: string | null;
  loopStart?: number | null;
  loopEnd?: number | null;
  loopEnabled?: boolean | null;
  masterVolumeDb?: number | null;
  quantization?: number | null;
}

export type AccountSettingsPatch = Partial<Omit<z.infer<typeof userSettingsRowSchema>, "user_id" | "updated_at">>;

export interface TelemetryEvent {
  eventType: string;
  projectId: string | null;
  metadata: object;
  sessionId: string | null;
  timestamp: string;
}

export interface AnalyticsEvent {
  eventType: string;
  /** One for each occurrence, so that none is counted twice. */
  externalRef: string;
  metadata: object;
}

export interface SupportReport {
  message: string;
  context?: object;
  attachments?: readonly File[];
}
