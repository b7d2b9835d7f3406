import type { DiagnosticEventInput } from "@corvane/diagnostics";

interface AudioHostLifecycleState {
  /** Rises with every host that starts. */
  readonly generation: number;
  /** A host has gone without being asked to, and no other has come since. */
  readonly restartPending: boolean;
}

export type AudioHostLifecycleRecord = DiagnosticEventInput<
  "audio.host.spawned" | "audio.host.restarted" | "audio.host.exited" | "audio.host.restart_failed"
>;

/** What follows from something that happened to the host: the new state, and what is to be reported of it. */
export interface AudioHostLifecycleStep {
  state: AudioHostLifecycleState;
  records: AudioHostLifecycleRecord[];
}

const service = "ravo-desktop";
const SIGNAL_NAME = /^SIG[A-Z0-9]{1,12}$/;

export const createAudioHostLifecycleState = (): AudioHostLifecycleState => ({ generation: 0, restartPending: false });

export function recordAudioHostSpawned(state: AudioHostLifecycleState): AudioHostLifecycleStep {
  const generation = state.generation + 1;
  const records: AudioHostLifecycleRecord[] = [{ event: "audio.host.spawned", service, attributes: { generation } }];
  if (state.restartPending) records.push({ event: "audio.host.restarted", service, attributes: { generation } });
  return { state: { generation, restartPending: false }, records };
}

export function recordAudioHostExited(
  state: AudioHostLifecycleState,
  exitCode: number | null,
  signal: string | null,
): AudioHostLifecycleStep {
  const attributes = {
    generation: state.generation,
    // Windows reports crashes as unsigned numbers, which the record has no room for.
    ...(exitCode !== null && Number.isInteger(exitCode) && { exitCode: exitCode | 0 }),
    ...(signal !== null && SIGNAL_NAME.test(signal) && { signal }),
  };
  return {
    state: { ...state, restartPending: true },
    records: [{ event: "audio.host.exited", service, attributes }],
  };
}

export function recordAudioHostRestartFailed(state: AudioHostLifecycleState, attempts: number): AudioHostLifecycleStep {
  const attributes = { generation: state.generation, attempts };
  return { state, records: [{ event: "audio.host.restart_failed", service, attributes }] };
}
