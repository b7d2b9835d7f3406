/*
 * Draws one track's channel in the mixer: name, pan, the arm, mute and solo switches, level meter
 * and volume fader. The values shown and the handlers that change them come from `useTrackMixer`,
 * so the strip holds no mixer state of its own and passes them on to the controls. A click
 * anywhere in the strip bubbles to the section, which resolves the selection for this track; the
 * two buttons in the name row stop that and select for themselves. The meter renders the fader
 * through a function child, so that what it hands over is spread into the fader's props.
 */
import "../mixer.css";
import { selectionStore, shellStore } from "@corvane/page/appState";
import { takesKeys } from "@corvane/page/keyboard";
import {
  clickSelectTrack,
  DEFAULT_TRACK_VOLUME,
  faderPositionToDbRaw,
  formatDbLabel,
  resolveGestureTrackIds,
  useSelectedTrackIds,
  useTrack,
} from "@corvane/page/project/read";
import { trackAccent, trackStyle } from "@corvane/page/theme";
import { Icon, watchSight } from "@corvane/page/ui";
import { memo, useLayoutEffect, useMemo, useRef } from "react";
import { PanSlider, readoutDb } from "../faders/GaugeSlider.tsx";
import { VerticalFader } from "../faders/VerticalFader.tsx";
import { LevelMeter } from "../meters/LevelMeter.tsx";
import { mixerToggleClassName } from "./mixerToggleClassName.ts";
import { useTrackMixer } from "./useTrackMixer.ts";

const PAN_SIZE = { width: "100%", height: 20 };

/**
 * Memoised on `trackId`, so a new render of the parent alone does not draw the strip again;
 * changes to the track arrive through the hooks.
 */
export const ChannelStrip = memo(function ChannelStrip({ trackId }: { trackId: string }) {
  const track = useTrack(trackId);
  const isSelected = useSelectedTrackIds().includes(trackId);
  const mixer = useTrackMixer(trackId);
  // Keeps the same object until `trackId` changes, so that a render during a drag does not look
  // like a new source to code that compares by identity.
  const meterSource = useMemo(() => ({ kind: "track", trackId }) as const, [trackId]);
  const strip = useRef<HTMLElement>(null);
  // A boolean as the effect's dependency: it runs again when the track appears or goes, not at
  // each edit of its record.
  const isThere = track !== undefined;
  // Without a track no section is drawn and the ref is null, so an effect run only on mount would
  // miss a track that arrives later. What `watchSight` returns serves as the cleanup.
  useLayoutEffect(() => {
    const viewport = strip.current?.closest(".mix-viewport");
    return isThere && viewport ? watchSight(strip.current!, viewport) : undefined;
  }, [isThere]);
  // Stays below all hooks, since React needs the same hooks in the same order at each render.
  if (!track) return null;

  // `||` rather than `??`, so that an empty name gets the fallback too.
  const name = track.name || "Untitled track";
  // `displayVolume` is a fader position from 0 to 1, not decibels. The converted text serves both
  // the visible readout and the spoken value.
  const readout = readoutDb(formatDbLabel(faderPositionToDbRaw(mixer.displayVolume)));
  function openDevice() {
    // Asks the store at the time of the click, and leaves the selection alone when this track is
    // already its `trackId`.
    if (selectionStore.getState().trackId !== trackId) clickSelectTrack(trackId);
    shellStore.getState().showDetailView("device");
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: keys press the controls in it, and that is a click, too.
    <section
      ref={strip}
      className="channel-strip"
      style={trackStyle(track.colorIndex ?? 0)}
      aria-label={`${name} channel`}
      data-testid="track-channel-strip"
      data-track-id={trackId}
      data-selected={isSelected}
      // Its press chooses the track, and the keys go on with what is chosen there.
      data-beside-clips=""
      // As in the track list, what is pressed last is chosen, also when nothing was moved.
      onClick={() => resolveGestureTrackIds(trackId)}
      // By Tab, as in the track list. The strip itself has the focus when a command has only shown the mixer.
      onFocus={(event) =>
        event.target !== event.currentTarget &&
        takesKeys(event) &&
        shellStore.getState().setSelectedContextArea("tracks")
      }
    >
      <header>
        <div className="channel-name">
          <button
            type="button"
            aria-label={`Select ${name} track`}
            aria-pressed={isSelected}
            title={`${name} · Double-click to open Device`}
            onClick={(event) => {
              // Otherwise the section's click handler would run next and resolve the selection
              // again, without regard to the modifier keys.
              event.stopPropagation();
              clickSelectTrack(trackId, { shiftKey: event.shiftKey, toggleKey: event.metaKey || event.ctrlKey });
            }}
            onDoubleClick={openDevice}
          >
            <i />
            <span className="cut">{name}</span>
          </button>
          <button
            type="button"
            className="icon-btn small"
            aria-label={`Open ${name} device`}
            title="Open Device"
            onClick={(event) => {
              event.stopPropagation();
              openDevice();
            }}
          >
            <Icon name="sliders-horizontal" size={14} />
          </button>
        </div>
        <PanSlider
          {...mixer.panGesture}
          value={mixer.displayPan}
          ariaLabel={`${name} pan`}
          size={PAN_SIZE}
          disabled={mixer.panBlocked}
          automationPresence={mixer.panPresence}
          onReenableAutomation={mixer.reenablePanAutomation}
        />
        <div className="channel-toggles">
          <MixerToggle kind="arm" label={`${name} arm`} isOn={mixer.armed} onToggle={mixer.toggleArm} />
          <MixerToggle kind="mute" label={`${name} mute`} isOn={mixer.muted} onToggle={mixer.toggleMute} />
          <MixerToggle kind="solo" label={`${name} solo`} isOn={mixer.solo} onToggle={mixer.toggleSolo} />
        </div>
      </header>
      <LevelMeter
        source={meterSource}
        resetLabel={`Reset ${name} output clip`}
        color={trackAccent(track.colorIndex ?? 0)}
      >
        {(meter) => (
          <VerticalFader
            {...meter}
            {...mixer.volumeGesture}
            value={mixer.displayVolume}
            ariaLabel={`${name} volume`}
            ariaValueMin={0}
            ariaValueMax={1}
            ariaValueNow={mixer.displayVolume}
            ariaValueText={`${readout} dB`}
            unityValue={DEFAULT_TRACK_VOLUME}
            readout={readout}
            disabled={mixer.volumeBlocked}
            automationPresence={mixer.volumePresence}
            onReenableAutomation={mixer.reenableVolumeAutomation}
          />
        )}
      </LevelMeter>
    </section>
  );
});

/**
 * The keys also define `kind`. A new one needs a class in `mixerToggleClassName` as well, or the
 * call there does not type-check.
 */
const TOGGLES = {
  arm: { letter: "R", title: "Arm for recording" },
  mute: { letter: "M", title: "Mute" },
  solo: { letter: "S", title: "Solo" },
} as const;

interface MixerToggleProps {
  readonly kind: keyof typeof TOGGLES;
  readonly label: string;
  readonly isOn: boolean;
  /**
   * Is given directly to `onClick`, so at run time it receives the mouse event; a handler with an
   * optional first parameter would take that for its value.
   */
  readonly onToggle: () => void;
}

function MixerToggle({ kind, label, isOn, onToggle }: MixerToggleProps) {
  const { letter, title } = TOGGLES[kind];
  return (
    <button
      type="button"
      className={mixerToggleClassName(kind)}
      aria-label={label}
      aria-pressed={isOn}
      title={title}
      data-no-drag=""
      onClick={onToggle}
    >
      {letter}
    </button>
  );
}
