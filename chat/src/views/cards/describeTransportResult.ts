/*
 * Describes the result of a transport command as a single line: its status, the action asked for
 * and the state that playback ended in. A finished call is first searched for errors here, since
 * the engine's error sits inside the data where the envelope may still say success. Only then does
 * readToolCall settle the other states.
 */
import { readToolError, TRANSPORT_ERROR_CODES } from "../transcript/errors/describeToolActionError.ts";
import { envelopeOf, type ResultData, recordOf } from "./resultData.ts";
import {
  errorLine,
  readToolCall,
  type ToolCallResult,
  type ToolCardLine,
  type ToolCardOutcome,
  type ToolEnvelope,
  type ToolResultSummary,
  toolStatusWord,
  warningTextOf,
} from "./toolCardOutcome.ts";

const NAMES = { tool: "set_transport", label: "Set transport", progress: "Setting transport" };

export function describeTransportResult(call: ToolCallResult): ToolCardOutcome<ToolResultSummary> {
  if (call.state === "output-available") {
    const envelope = envelopeOf(call.output);
    if (!envelope) return { kind: "line", text: "Transport: no result", status: "failed" };
    const error = transportErrorLine(envelope);
    if (error) return error;
  }
  const outcome = readToolCall(NAMES, call);
  if (outcome.kind !== "success") return outcome;
  const { envelope } = outcome;
  const summary = `${toolStatusWord(envelope.status)} · ${digestOf(recordOf(envelope.data))}`;
  return { kind: "success", label: "Transport", summary, warningText: warningTextOf(envelope) };
}

/** A command can be accepted and fail all the same, when the sound's engine isn't ready. */
function transportErrorLine(envelope: ToolEnvelope): ToolCardLine | undefined {
  // Errors can sit in two places: on the envelope and on the transport within its data. The
  // envelope's own code and message go first.
  const own = readToolError(envelope.error);
  const transport = readToolError(recordOf(recordOf(envelope.data)?.transport)?.error);
  const hasFailed = [own.code, transport.code].some((code) => code && TRANSPORT_ERROR_CODES.includes(code));
  // Only a code listed in TRANSPORT_ERROR_CODES turns a success into a failure. Any other code
  // leaves it a success, and digestOf adds the transport's code to the end of the line.
  const status = envelope.status === "success" && hasFailed ? "failure" : envelope.status;
  if (status !== "failure" && status !== "canceled") return undefined;
  return errorLine({
    label: NAMES.label,
    envelopeStatus: status,
    code: own.code ?? transport.code,
    message: own.message || transport.message,
  });
}

/**
 * A requestedAction of "play" with isPlaying true and playbackReadiness "ready" gives "play →
 * playing, ready". Anything but a literal true reads as stopped.
 */
function digestOf(data: ResultData | undefined): string {
  if (!data) return "no data";
  const { requestedAction } = data;
  const action = typeof requestedAction === "string" ? requestedAction : "transport";
  const transport = recordOf(data.transport);
  if (!transport) return action;
  const { isPlaying, playbackReadiness, error } = transport;
  const readiness = typeof playbackReadiness === "string" ? `, ${playbackReadiness}` : "";
  const { code } = readToolError(error);
  return `${action} → ${isPlaying === true ? "playing" : "stopped"}${readiness}${code ? ` · ${code}` : ""}`;
}
