// Every effect's display over an engine that the test moves.
import "./page.css";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { mountTestPage } from "@corvane/page/testing/mount";
import { trackStyle } from "@corvane/page/theme";
import { type ReactNode, useState } from "react";
import { startMadeEngine } from "../../../../testing/madeEngine.ts";
import * as displays from "../../index.ts";

const TRACK = "vocals";
const ACCENT = "rgb(var(--track))";

/**
 * The made engine and the probe are given this same object, and the engine's callback reads
 * `track` anew on each call. A test therefore assigns to the fields; were the object itself
 * replaced by a copy, the two sides would no longer see each other's changes.
 */
const engine = {
  /** What the engine tells of the track; null for nothing. */
  track: null as SidecarTrackDiagnostics | null,
  commands: [] as unknown[],
  /** What the displays have reported of drags. */
  edits: [] as unknown[],
};

/**
 * The first call fixes the name, the second is the handler. `tell("q change")(4)` adds `["q
 * change", 4]` to the edits. `void` drops the new length that `push` returns, so a display gets
 * nothing back.
 */
const tell =
  (name: string) =>
  (...values: unknown[]) =>
    void engine.edits.push([name, ...values]);
/**
 * The order low, mid, high is what ties a handler to its band: the second entry of
 * `tellBands("change")` records "mid change". `as const` keeps the length of three in the type.
 */
const tellBands = (name: string) => [tell(`low ${name}`), tell(`mid ${name}`), tell(`high ${name}`)] as const;

/**
 * The settings are constants, so a drag is recorded in `engine.edits` but doesn't come back as a
 * new value: after a drag of the low band, `low` is still -3.
 */
function Rack({ enabled }: { readonly enabled: boolean }) {
  const own = { trackId: TRACK, accentColor: ACCENT, enabled };
  displays.useDiagnosticsFocus(TRACK);
  const pictures: Record<string, ReactNode> = {
    eq: (
      <displays.EqDisplay
        {...own}
        low={-3}
        mid={2.5}
        high={4}
        onChange={tellBands("change")}
        onDragStart={tellBands("start")}
        onDragEnd={tellBands("end")}
        onDragCancel={tellBands("cancel")}
        onReset={tellBands("reset")}
      />
    ),
    filter: (
      <displays.FilterDisplay
        {...own}
        mode="lowpass"
        cutoffHz={2000}
        q={4}
        slopeDbOct={24}
        onCutoffChange={tell("cutoff change")}
        onQChange={tell("q change")}
        onCutoffDragStart={tell("cutoff start")}
        onQDragStart={tell("q start")}
        onCutoffDragEnd={tell("cutoff end")}
        onQDragEnd={tell("q end")}
        onCutoffDragCancel={tell("cutoff cancel")}
        onQDragCancel={tell("q cancel")}
        onReset={tell("reset")}
      />
    ),
    compressor: <Compressor {...own} />,
    limiter: <Limiter {...own} />,
    distortion: <displays.DistortionDisplay {...own} amount={0.4} wet={0.8} curve={0} toneHz={8000} />,
    chorus: (
      <displays.ChorusDisplay
        {...own}
        depth={0.4}
        rateHz={1.5}
        delayMs={8}
        wet={0.5}
        voices={3}
        stereoPhaseDeg={90}
        feedback={0.3}
      />
    ),
    delay: (
      <displays.DelayDisplay
        {...own}
        feedback={0.6}
        wet={0.5}
        timeSeconds={0.25}
        tempoBpm={120}
        dampingHz={6000}
        stereoOffsetMs={20}
        mode="pingPong"
        timeMode="tape"
      />
    ),
    reverb: (
      <displays.ReverbDisplay
        {...own}
        decay={2.1}
        wet={0.4}
        preDelayMs={18}
        size={1}
        dampingHz={6000}
        lowCutHz={160}
        width={1.2}
      />
    ),
    spectrum: <displays.SpectrumDisplay {...own} />,
  };
  // The record's keys become the test ids, in the order written above. Opening the page waits for
  // "spectrum", so that key can't be renamed here alone.
  return Object.entries(pictures).map(([kind, picture]) => (
    <div key={kind} className="well" data-testid={kind}>
      {picture}
    </div>
  ));
}

const COMPRESSOR = { thresholdDb: -18, ratio: 3, kneeDb: 6, makeupDb: 2.5, autoMakeup: false };

/**
 * A component of its own, since it calls a hook: new meter values render this picture again and
 * not the whole rack. The meter is spread last and wins where names collide.
 */
const Compressor = (own: displays.EffectDisplayProps) => (
  <displays.CompressorDisplay {...own} {...COMPRESSOR} {...displays.useCompressorMeter(TRACK, own.enabled)} />
);

/**
 * Here the two settings stand after the meter, so they hold whatever the hook returns.
 */
const Limiter = (own: displays.EffectDisplayProps) => (
  <displays.LimiterDisplay {...own} {...displays.useLimiterMeter(TRACK, own.enabled)} thresholdDb={-6} ceilingDb={-1} />
);

function DisplaysPage() {
  const [enabled, setEnabled] = useState(true);
  const [isOpen, setOpen] = useState(true);
  // The setters exist only once the component runs, so they join the probe during render.
  // `globalThis.probe` has to be there by then, as `Object.assign` throws on an undefined target.
  // Repeating this on later renders is harmless, since React keeps the setters the same.
  Object.assign(globalThis.probe, { setEnabled, setOpen });
  // `setOpen(false)` unmounts the rack, which runs the cleanup of its hooks; opening it again
  // starts them afresh.
  return <main style={trackStyle(2)}>{isOpen && <Rack enabled={enabled} />}</main>;
}

mountTestPage({
  // With `engine.track` at null the engine tells of an empty list of tracks, not of a track
  // without values.
  prepare: () =>
    startMadeEngine(
      () => ({ tracks: engine.track ? [engine.track] : [] }),
      (command) => engine.commands.push(command),
    ),
  probe: { engine },
  view: <DisplaysPage />,
});
