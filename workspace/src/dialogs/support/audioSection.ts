/*
 * Turns the engine's health and diagnostics into a flat record for the support report. Numbers,
 * flags and texts each pass through a small filter, and whatever is absent or unfit becomes null,
 * so the record has the same fields even when both inputs are null.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import type { EngineHealth } from "@corvane/playback/host";

/**
 * The ellipsis is counted: of 300 characters, 239 are kept and "…" makes 240.
 */
const MAX_DETAIL_LENGTH = 240;
/**
 * The first five rows of each cost list are taken, in the order in which they come.
 */
const MAX_COST_ROWS = 5;

/**
 * The type check refuses a name that the diagnostics don't have, and the literal names become the
 * keys of the result's type.
 */
const MEASURES = [
  "sampleRate",
  "bufferFrames",
  "underrunCount",
  "overloadCount",
  "callbackLockMissCount",
  "renderBudgetMs",
  "peakProcessMs",
  "p99ProcessMs",
  "voiceRenderMs",
  "effectRenderMs",
  "spectrumRenderMs",
  "planInstallCount",
  "planInstallPeakMs",
] as const satisfies readonly (keyof SidecarDiagnostics)[];

/** How the sound is doing, without anything that names the user's files. */
export function buildAudioSection(health: EngineHealth | null, diagnostics: SidecarDiagnostics | null) {
  const { lastError } = diagnostics ?? {};
  // A count of 0 stays 0, while a missing measure becomes null, so the two can be told apart.
  const measures = MEASURES.map((name) => [name, finiteOrNull(diagnostics?.[name])]);
  // Fields are picked by name, also in the rows, so that a new one in the diagnostics doesn't
  // enter the report by itself. Of the last error, the code and the recoverable flag are passed
  // on.
  return {
    healthTone: health?.tone ?? null,
    healthTitle: health?.title ?? null,
    // The detail of a failure may quote whatever has failed.
    healthDetail: !health || lastError || health.tone === "error" ? null : describeDetail(health.detail),
    engineReady: diagnostics?.engineReady ?? null,
    deviceOpen: diagnostics?.deviceOpen ?? null,
    deviceName: describeDevice(diagnostics?.deviceName),
    ...(Object.fromEntries(measures) as Record<(typeof MEASURES)[number], number | null>),
    renderCostTopTracks: (diagnostics?.renderCostTopTracks ?? [])
      .slice(0, MAX_COST_ROWS)
      .map(({ trackId, renderMs, voiceRenderMs, effectRenderMs, spectrumRenderMs }) => ({
        trackId,
        renderMs,
        voiceRenderMs,
        effectRenderMs,
        spectrumRenderMs,
      })),
    renderCostTopEffects: (diagnostics?.renderCostTopEffects ?? [])
      .slice(0, MAX_COST_ROWS)
      .map(({ trackId, slot, kind, renderMs }) => ({ trackId, slot, kind, renderMs })),
    lastErrorCode: lastError?.code ?? null,
    lastErrorRecoverable: typeof lastError?.recoverable === "boolean" ? lastError.recoverable : null,
  };
}

/**
 * A detail that looks like a path is dropped whole, not shortened.
 */
function describeDetail(text: string): string | null {
  const detail = text.trim();
  if (!detail || looksLikeFilePath(detail)) return null;
  return detail.length > MAX_DETAIL_LENGTH ? `${detail.slice(0, MAX_DETAIL_LENGTH - 1)}…` : detail;
}

/**
 * The name is checked at run time, whatever its declared type. A blank one becomes null.
 */
const describeDevice = (name: unknown): string | null =>
  typeof name === "string" && name.trim() && !looksLikeFilePath(name) ? name : null;

/**
 * Any slash or backslash counts, or a drive letter at the start as in "C:". That is deliberately
 * broad: "input/output" is taken for a path too.
 */
const looksLikeFilePath = (text: string) => /[/\\]|^[a-z]:/i.test(text);

/**
 * Nothing is converted: the text "48000" gives null, as do NaN and Infinity.
 */
const finiteOrNull = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null);
