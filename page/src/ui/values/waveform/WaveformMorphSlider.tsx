/*
 * Lets pointer and keyboard move a waveform position between 0 and 3. A press measures the
 * segments, opens an edit and then turns each pointer move into a position, which is drawn at
 * once, told to `onPreview` and passed to `onChange` through a throttle. Release sends the final
 * value and commits the edit, while a cancelled gesture drops the preview and cancels it. Keys
 * bypass the preview and the edit, and call `onChange` directly.
 */
import "../values.css";
import {
  clampWaveformPosition,
  magnetizeAndSnapWaveformPosition,
  nearestSynthWaveform,
  snapWaveformPosition,
} from "@corvane/sound-catalog";
import { type CSSProperties, type KeyboardEvent, useRef, useState } from "react";
import { type Gesture, type GesturePoint, type GesturePress, useGesture } from "../../gesture.ts";
import { useDeviceEditGesture } from "../editGesture.ts";
import { createTimeThrottle } from "../timeThrottle.ts";
import { useLatest } from "../useLatest.ts";
import { isAtSegment, MORPH_SEGMENTS, morphAfterKey, morphPositionAt } from "./morphSlider.ts";
import { WaveformIcon } from "./WaveformIcon.tsx";
import { isShown } from "./WaveformWell.tsx";

interface WaveformMorphSliderProps {
  /** From sine (0) to square (3). */
  readonly value: number;
  readonly onChange: (value: number) => void;
  /** The value while it is dragged, and null when the drag is over. */
  readonly onPreview?: (value: number | null) => void;
  readonly enabled?: boolean;
  readonly ariaLabel?: string;
  /** Where modulation has moved the value to. */
  readonly livePosition?: number | null;
}

/** Moves an oscillator's shape from one plain wave to the next. Near a plain one it snaps, unless Shift is held. */
export function WaveformMorphSlider(props: WaveformMorphSliderProps) {
  const { value, enabled = true, ariaLabel = "Waveform morph position", livePosition } = props;
  // A drag goes on across renders, so its functions read the callbacks from here instead of
  // keeping those of the render in which it began.
  const latest = useLatest(props);
  const edit = useDeviceEditGesture();
  const slider = useRef<HTMLDivElement>(null);
  const [preview, setPreview] = useState<number | null>(null);

  function drag(press: GesturePress): Gesture | undefined {
    if (!enabled || press.button !== 0) return undefined;
    // Decided once, at the press: Shift pressed or let go later in the drag changes nothing.
    const isMagnetic = !press.shiftKey;
    // In viewport pixels, like `clientX`, and measured once per press, so that the moves need no
    // layout reads.
    const centers = Array.from(slider.current!.querySelectorAll(".segment"), (segment) => {
      const { left, width } = segment.getBoundingClientRect();
      return left + width / 2;
    });
    const changes = createTimeThrottle((next: number) => latest.current.onChange(next));
    let reached = value;

    function move({ clientX }: Pick<GesturePoint, "clientX">) {
      const position = morphPositionAt(clientX, centers);
      reached = isMagnetic ? magnetizeAndSnapWaveformPosition(position) : position;
      setPreview(reached);
      latest.current.onPreview?.(reached);
      changes.schedule(reached);
    }
    function stop() {
      // A change still waiting in the throttle is dropped first, or an older value could follow
      // the final one that `end` sends.
      changes.cancel();
      setPreview(null);
      latest.current.onPreview?.(null);
    }
    edit.begin();
    // The press itself already moves the value to the pointer. The edit has to be open by then, so
    // that this change belongs to it.
    move(press);
    return {
      move,
      end() {
        stop();
        // Sent past the throttle, since the last move may not have got through. With Shift, the
        // position stays exactly where the pointer left it.
        latest.current.onChange(isMagnetic ? snapWaveformPosition(reached) : reached);
        edit.commit();
      },
      cancel() {
        stop();
        edit.cancel();
      },
    };
  }
  const onPointerDown = useGesture(drag);

  function onKeyDown(event: KeyboardEvent) {
    const next = enabled ? morphAfterKey(event.key, event.shiftKey, value) : undefined;
    if (next === undefined) return;
    // Only keys that move the slider lose their usual effect; Tab, for one, still moves the focus.
    event.preventDefault();
    props.onChange(next);
  }

  const shown = clampWaveformPosition(preview ?? value);
  const isLive = isShown(livePosition) && preview === null;
  // With a value of 1 modulated to 2.4, the main mark stands at 2.4 and the `base` mark stays at
  // 1. During a drag there is one mark, at the preview.
  const marked = isLive ? clampWaveformPosition(livePosition) : shown;
  return (
    <div
      ref={slider}
      role="slider"
      tabIndex={enabled ? 0 : -1}
      aria-disabled={!enabled || undefined}
      aria-label={ariaLabel}
      aria-valuemin={0}
      aria-valuemax={3}
      aria-valuenow={shown}
      aria-valuetext={MORPH_SEGMENTS.find(({ waveform }) => waveform === nearestSynthWaveform(shown))!.label}
      data-live-position={isLive ? livePosition.toFixed(3) : undefined}
      data-without-cursor={preview !== null || undefined}
      className="morph-slider ring-in"
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
    >
      {MORPH_SEGMENTS.map(({ waveform, label }, index) => (
        <span key={waveform} className={`segment ${isAtSegment(marked, index) ? "near" : ""}`} title={label}>
          <WaveformIcon waveform={waveform} />
        </span>
      ))}
      {isLive && <i className="base" data-testid="synth-morph-base-playhead" style={atPosition(shown)} />}
      <i style={atPosition(marked)} />
    </div>
  );
}

/** The mark is as wide as a segment. */
const atPosition = (position: number): CSSProperties => ({ transform: `translateX(${position * 100}%)` });
