import "./scroll.css";
import { memo } from "react";
import { KEEP_PRESSES } from "./overPress.ts";
import { useUnfolding } from "./useUnfolding.ts";
import { ZoomSlider } from "./ZoomSlider.tsx";
import {
  displayedBarsFromSlider,
  displayedBarsSliderPosition,
  noteZoomFromSlider,
  noteZoomSliderPosition,
  ZOOM_SLIDER_STEP,
} from "./zoom.ts";

/** What the scrollbars leave free at their ends. */
export const ZOOM_CONTROL_SPACE_PX = 36;

interface ZoomControlProps {
  /** What is zoomed: "piano roll". */
  readonly surface: string;
  readonly displayedBars: number;
  readonly verticalZoom: number;
  readonly onDisplayedBarsChange: (bars: number) => void;
  readonly onVerticalZoomChange: (zoom: number) => void;
  readonly onReset: () => void;
}

/** A dot in the corner that unfolds into two sliders when the pointer or the focus comes to it. */
export const ZoomControl = memo(function ZoomControl(props: ZoomControlProps) {
  const { surface, onReset } = props;
  const { ref, isOpen, isNear, handlers } = useUnfolding();
  const name = nameOf(surface);
  return (
    <div
      ref={ref}
      className="zoom-control"
      data-open={isOpen}
      data-near={isNear || isOpen}
      {...KEEP_PRESSES}
      {...handlers}
    >
      <button
        type="button"
        className="zoom-dot"
        aria-label={`${name} zoom`}
        title={`${name} zoom`}
        tabIndex={isOpen ? -1 : 0}
      />
      {/* Behind the dot, so that the next Tab goes to what it has unfolded. */}
      <ZoomSliders {...props} isOpen={isOpen} />
      <button
        type="button"
        className="zoom-reset"
        aria-label={`Reset ${surface} zoom`}
        title={`Reset ${surface} zoom`}
        aria-hidden={!isOpen}
        disabled={!isOpen}
        onClick={(event) => {
          event.stopPropagation();
          onReset();
        }}
      />
    </div>
  );
});

const nameOf = (surface: string): string => surface.charAt(0).toUpperCase() + surface.slice(1);

/** While nobody sees them, they stay as they are: else they would take a sixth of each step of a zoom. */
const ZoomSliders = memo(
  function ZoomSliders(props: ZoomControlProps & { readonly isOpen: boolean }) {
    const { surface, displayedBars, verticalZoom, onDisplayedBarsChange, onVerticalZoomChange, isOpen } = props;
    const slider = { min: 0, max: 1, step: ZOOM_SLIDER_STEP, crossSize: 22, thumbSize: 11, disabled: !isOpen };
    return (
      <div className="zoom-sliders" aria-hidden={!isOpen}>
        <ZoomSlider
          {...slider}
          axis="horizontal"
          label={`${nameOf(surface)} horizontal zoom`}
          length={76}
          value={displayedBarsSliderPosition(displayedBars)}
          onChange={(value) => onDisplayedBarsChange(displayedBarsFromSlider(value))}
        />
        <ZoomSlider
          {...slider}
          axis="vertical"
          label={`${nameOf(surface)} vertical zoom`}
          length={68}
          value={noteZoomSliderPosition(verticalZoom)}
          onChange={(value) => onVerticalZoomChange(noteZoomFromSlider(value))}
        />
      </div>
    );
  },
  (before, after) => !before.isOpen && !after.isOpen,
);
