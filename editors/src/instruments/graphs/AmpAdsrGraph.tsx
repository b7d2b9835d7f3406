/*
 * Draws an envelope as a line through its corners and turns drags and arrow keys on three of them
 * into changes for the owner. The values come in as props and leave through onChange, so the
 * drawing moves only when the owner passes new ones. A drag is reckoned from the values and the
 * box at the press, and is wrapped in a device edit that is committed or cancelled with it. An
 * optional marker shows how far the heard sound has come.
 */
import "./graphs.css";
import { clamp01, envelopeTimeToPosition, useDeviceEditGesture, useGesture, useLatest } from "@corvane/page/ui";
import { useRef, useState } from "react";
import { type AdsrChange, type AdsrHandle, adsrAfterKey, startAdsrDrag } from "./adsrEdits.ts";
import { type AdsrValues, adsrGraphGeometry, adsrLivePoint, type LiveEnvelope, percentOf } from "./adsrGeometry.ts";

interface AmpAdsrGraphProps extends AdsrValues {
  readonly onChange: (change: AdsrChange) => void;
  readonly compact?: boolean;
  readonly interactive?: boolean;
  /** Of the sound that is heard. */
  readonly liveEnvelope?: LiveEnvelope | null;
}

/**
 * The id is also what the edits take as their handle, and the corner names the point of the
 * geometry that the handle sits on.
 */
const HANDLES = [
  { id: "attack", label: "Attack time", corner: "attackEnd" },
  { id: "decay", label: "Decay time and sustain level", corner: "decayEnd" },
  { id: "sustain", label: "Sustain level and release time", corner: "sustainEnd" },
] as const;

/** An envelope whose corners can be dragged. */
export function AmpAdsrGraph(props: AmpAdsrGraphProps) {
  const { attackMs, decayMs, sustain, releaseMs, compact = false, interactive = true, liveEnvelope } = props;
  const values = { attackMs, decayMs, sustain, releaseMs };
  // The owner renders again during a drag, and the moves of that drag must reach its newest
  // callback.
  const onChange = useLatest(props.onChange);
  const graph = useRef<HTMLDivElement>(null);
  const edit = useDeviceEditGesture();
  const [dragged, setDragged] = useState<AdsrHandle | null>(null);

  const onPointerDown = useGesture((press) => {
    // The listener is on the whole graph, so the handle has to be found from the element that was
    // pressed. A press beside the handles finds none.
    const id = (press.target as Element).closest<HTMLElement>("[data-handle]")?.dataset.handle as
      | AdsrHandle
      | undefined;
    // Refused before the edit begins, so nothing is left open to commit or cancel.
    if (!interactive || !id || press.button !== 0) return undefined;
    // Made once a press: each move is measured from the start, and rounding or shift can't add up
    // from move to move.
    const changeAt = startAdsrDrag(id, values, compact, press.clientX);
    // Where it was pressed: it may move when others remove an effect behind it.
    const box = graph.current!.getBoundingClientRect();
    edit.begin();
    setDragged(id);
    // Both ways out clear the dragged handle and close the edit that was begun above.
    return {
      move: (point) => onChange.current(changeAt(point, box)),
      end() {
        setDragged(null);
        edit.commit();
      },
      cancel() {
        setDragged(null);
        edit.cancel();
      },
    };
  });

  const geometry = adsrGraphGeometry(values, compact);
  const { width, height, top, base, start, attackEnd, decayEnd, sustainEnd, releaseEnd } = geometry;
  const line = [start, attackEnd, decayEnd, sustainEnd, releaseEnd].map(({ x, y }) => `${x},${y}`).join(" ");
  const live = adsrLivePoint(geometry, liveEnvelope);
  // What each slider announces, from 0 to 1. A handle that moves two values announces one: the
  // decay its time, the sustain its level.
  const positions = {
    attack: envelopeTimeToPosition("attack", attackMs),
    decay: envelopeTimeToPosition("decay", decayMs),
    sustain: clamp01(sustain),
  };
  return (
    <div ref={graph} className="sound-graph" onPointerDown={onPointerDown}>
      <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" aria-hidden="true">
        {[0.25, 0.5, 0.75].map((share) => (
          <path key={share} className="grid" d={`M${start.x} ${top + share * (base - top)}H${width - start.x}`} />
        ))}
        <path className="grid base" d={`M${start.x} ${base}H${width - start.x}`} />
        <polygon points={line} />
        <polyline data-testid="synth-amp-adsr-graph" points={line} />
      </svg>
      {HANDLES.map(({ id, label, corner }) => {
        // The drawing is stretched without keeping its proportions. Handles placed over it in
        // percent stay on their corners and keep their shape.
        const place = percentOf(geometry, geometry[corner]);
        const marker = {
          "data-testid": `synth-amp-adsr-point-${id}`,
          className: `graph-handle ${dragged === id ? "dragged" : ""}`,
          style: { left: `${place.left}%`, top: `${place.top}%` },
        };
        if (!interactive) return <i key={id} {...marker} />;
        return (
          <span
            key={id}
            {...marker}
            role="slider"
            tabIndex={0}
            aria-label={label}
            aria-valuemin={0}
            aria-valuemax={1}
            aria-valuenow={positions[id]}
            data-handle={id}
            onKeyDown={(event) => {
              const change = adsrAfterKey(id, values, event);
              // Other keys, such as Tab, keep what they do in the browser.
              if (!change) return;
              event.preventDefault();
              props.onChange(change);
            }}
          />
        );
      })}
      {live && (
        <i
          className="graph-live"
          data-testid="synth-adsr-live"
          data-stage={liveEnvelope?.stage}
          style={{ left: `${live.left}%`, top: `${live.top}%` }}
        />
      )}
    </div>
  );
}
