/*
 * Shows the master's level as a strip in the mixer. `LevelMeter` calls the function inside it with
 * the meter's parts, which go on to the fader together with the level and the gesture handlers
 * from the volume hook. Position 1 is both unity and the reset value, so the master can only be
 * turned down from there.
 */
import "../mixer.css";
import { VerticalFader } from "../faders/VerticalFader.tsx";
import { LevelMeter } from "../meters/LevelMeter.tsx";
import { MASTER_FLOOR_DB } from "../meters/meterScales.ts";
import { useMasterVolume } from "./masterVolume.ts";

/**
 * Outside the component, so that the meter gets the same object at each render.
 */
const MASTER = { kind: "master" } as const;

export function MasterChannelStrip() {
  // All three forms of the level come from one stored number: `db` is spoken, `sliderValue` places
  // the cap and `dbLabel` is read.
  const { db, sliderValue, dbLabel, setSliderValue, beginGesture, endGesture, cancelGesture } = useMasterVolume();
  return (
    <aside className="channel-strip master" aria-label="Master channel" data-testid="master-channel-strip">
      <header>
        <div className="channel-name">
          <i />
          <span className="cut">Master</span>
        </div>
        <span className="label">Output</span>
      </header>
      <LevelMeter source={MASTER} resetLabel="Reset master output clip" color="var(--agent-text-2)">
        {(meter) => (
          <VerticalFader
            {...meter}
            value={sliderValue}
            ariaLabel="Master strip volume"
            ariaValueMin={MASTER_FLOOR_DB}
            ariaValueMax={0}
            ariaValueNow={Math.min(0, Math.max(MASTER_FLOOR_DB, db))}
            ariaValueText={dbLabel === "−∞" ? dbLabel : `${dbLabel} dB`}
            unityValue={1}
            readout={dbLabel}
            onDragStart={beginGesture}
            onChange={setSliderValue}
            onDragEnd={endGesture}
            onDragCancel={cancelGesture}
            onReset={() => setSliderValue(1)}
          />
        )}
      </LevelMeter>
    </aside>
  );
}
