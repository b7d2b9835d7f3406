/*
 * Shows the master volume as a slider with an icon and a figure. It shares the volume hook with
 * the mixer's master strip but has a gesture of its own, so it cannot end a drag that the strip
 * began.
 */
import "../mixer.css";
import { Icon, RangeSlider } from "@corvane/page/ui";
import { useMasterVolume } from "./masterVolume.ts";

/** The slider in the studio's header. */
export function MasterVolumeControl() {
  const { sliderValue, dbLabel, setSliderValue, beginGesture, endGesture, cancelGesture } = useMasterVolume();
  // Chosen by position, not decibels. Exactly 0.5 already gets the louder icon.
  const icon = sliderValue <= 0.001 ? "volume-x" : sliderValue < 0.5 ? "volume-1" : "volume-2";
  return (
    <div
      className="master-volume"
      data-beside-clips="The master volume was clicked last, and no clip or notes. Click those first."
    >
      <Icon name={icon} />
      <RangeSlider
        label="Master volume"
        value={sliderValue}
        onChange={setSliderValue}
        onGestureStart={beginGesture}
        onGestureEnd={endGesture}
        onGestureCancel={cancelGesture}
      />
      <span className="master-volume-label">
        {dbLabel}
        <span className="unit"> dB</span>
      </span>
    </div>
  );
}
