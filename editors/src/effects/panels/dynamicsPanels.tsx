/*
 * Makes the models of the compressor's and the limiter's cards. Settings and knobs are read when a
 * panel is made, whereas the levels come from hooks inside two small wrappers around the pictures.
 * The panels are plain functions that call no hooks, and new levels reach the picture without a
 * new model. Neither effect has a wet field here, so their toggles change nothing but `enabled`.
 */
import { effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { CompressorDisplay, type CompressorDisplayProps } from "../displays/dynamics/CompressorDisplay.tsx";
import type { DynamicsMeterState } from "../displays/dynamics/dynamicsMeter.ts";
import { LimiterDisplay, type LimiterDisplayProps } from "../displays/dynamics/LimiterDisplay.tsx";
import { useCompressorMeter, useLimiterMeter } from "../displays/dynamics/useDynamicsMeter.ts";
import { formatDecibels, formatDynamicsTime, formatRatio, formatTimeMs } from "../formatRackValue.ts";
import { effectControls, eitherOr } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel } from "./effectPanel.ts";
import { nearestCompressorPreset, nearestLimiterPreset } from "./nearestPreset.ts";

export function compressorPanel(context: EffectPanelContext): EffectPanelModel {
  const { compressor } = context.effects;
  const { change, number, toggle } = effectControls(context, "compressor");
  // Threshold and ratio are made first because the picture draws their displayed numbers, so its
  // curve moves along with the knobs. Knee and makeup are passed to it straight from the settings.
  const threshold = number({ label: "Threshold", field: "thresholdDb", text: formatDecibels });
  const ratio = number({ label: "Ratio", field: "ratio", text: formatRatio });
  return {
    title: "Compressor",
    accent: context.effectAccents.compressor,
    enabled: compressor.enabled,
    onToggle: toggle(),
    visual: (
      <MeteredCompressor
        trackId={context.trackId}
        accentColor={context.effectAccents.compressor}
        enabled={compressor.enabled}
        thresholdDb={threshold.numericValue!}
        ratio={ratio.numericValue!}
        kneeDb={compressor.kneeDb}
        makeupDb={compressor.makeupDb}
        autoMakeup={compressor.autoMakeup}
      />
    ),
    main: threshold,
    controls: [
      ratio,
      number({ label: "Attack", field: "attackSeconds", text: formatDynamicsTime }),
      number({ label: "Release", field: "releaseSeconds", text: formatDynamicsTime }),
      number({ label: "Knee", field: "kneeDb", text: (db) => `${Math.round(db)} dB` }),
      number({ label: "Makeup", field: "makeupDb", text: formatDecibels }),
      eitherOr("Auto MU", ["Off", "On"], compressor.autoMakeup, (autoMakeup) => change({ autoMakeup })),
      eitherOr("Detector", ["Peak", "RMS"], compressor.detectorMode === "rms", (isRms) =>
        change({ detectorMode: isRms ? "rms" : "peak" }),
      ),
    ],
    preset: nearestCompressorPreset(compressor),
    presets: effectPresetIdsForKind("compressor"),
    // The spread hands over a new object, and `change` adds `enabled: true` before it: picking a
    // preset on a bypassed compressor switches it on.
    onPresetSelect: (name) => change({ ...getEffectPresetParams("compressor", name) }),
  };
}

export function limiterPanel(context: EffectPanelContext): EffectPanelModel {
  // The picture can take threshold and ceiling right from here: for the limiter, `number` skips
  // automation and builds its knobs from the stored values.
  const { limiter } = context.effects;
  // `mode` is stored as a number, 1 for "Look" and 0 for "Clip". It also decides how many controls
  // the card has: the "Look" knob is left out at 0, while `lookaheadMs` itself isn't touched and
  // is there again when the mode returns to 1.
  const { change, number, toggle } = effectControls(context, "limiter");
  return {
    title: "Limiter",
    accent: context.effectAccents.limiter,
    enabled: limiter.enabled,
    onToggle: toggle(),
    visual: (
      <MeteredLimiter
        trackId={context.trackId}
        accentColor={context.effectAccents.limiter}
        enabled={limiter.enabled}
        thresholdDb={limiter.thresholdDb}
        ceilingDb={limiter.ceilingDb}
      />
    ),
    main: number({ label: "Threshold", field: "thresholdDb", text: formatDecibels }),
    controls: [
      number({ label: "Ceiling", field: "ceilingDb", text: formatDecibels }),
      number({ label: "Release", field: "releaseMs", text: formatTimeMs }),
      eitherOr("Mode", ["Clip", "Look"], limiter.mode === 1, (looksAhead) => change({ mode: looksAhead ? 1 : 0 })),
      // One that clips doesn't look ahead.
      ...(limiter.mode === 1 ? [number({ label: "Look", field: "lookaheadMs", text: formatTimeMs })] : []),
    ],
    preset: nearestLimiterPreset(limiter),
    presets: effectPresetIdsForKind("limiter"),
    // A preset may change the mode as well, and with it the list of controls in the next model.
    onPresetSelect: (name) => change({ ...getEffectPresetParams("limiter", name) }),
  };
}

// The meters move with every frame: only the picture follows them, not the card.
const MeteredCompressor = (props: Omit<CompressorDisplayProps, keyof DynamicsMeterState>) => (
  <CompressorDisplay {...props} {...useCompressorMeter(props.trackId, props.enabled)} />
);

/**
 * The props leave out what the hook supplies, so a caller can't pass meter values by mistake. The
 * hook gets `enabled` along with the track, so it knows when the limiter is bypassed.
 */
const MeteredLimiter = (props: Omit<LimiterDisplayProps, keyof DynamicsMeterState>) => (
  <LimiterDisplay {...props} {...useLimiterMeter(props.trackId, props.enabled)} />
);
