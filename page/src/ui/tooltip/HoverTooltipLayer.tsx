/*
 * Joins the hover tracking to React: the tracker reports which tooltip is to be seen, the state
 * holds it, and a portal draws it. A tooltip is first put at a provisional place, then measured
 * and placed for good.
 */
import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from "react";
import { ThemedPortal } from "../modal/ThemedPortal.tsx";
import { Keycaps } from "../shortcuts/Keycaps.tsx";
import { TOOLTIP_ROOT } from "./heldTitle.ts";
import { placeTooltip, provisionalPlace } from "./placeTooltip.ts";
import { parseTooltipText } from "./tooltipText.ts";
import { trackHover, type VisibleTooltip } from "./trackHover.ts";

/** Shows the `title` of every element of the page as a tooltip. Stands once, near the page's root. */
export function HoverTooltipLayer({ isEnabled }: { isEnabled: boolean }) {
  const [tooltip, setTooltip] = useState<VisibleTooltip | null>(null);
  const enabled = useRef(isEnabled);
  // The listeners are set up once, so the tracker asks the ref for the switch's present value
  // instead of keeping the first one.
  useEffect(() => trackHover(() => enabled.current, setTooltip), []);
  useEffect(() => {
    enabled.current = isEnabled;
    if (!isEnabled) setTooltip(null);
  }, [isEnabled]);
  return tooltip && <Tooltip {...tooltip} />;
}

const ROOT_MARK = { [TOOLTIP_ROOT]: "" };

function Tooltip({ text, box }: VisibleTooltip) {
  const root = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState(() => provisionalPlace(box));
  // A layout effect runs before the browser paints, so the provisional place isn't seen. It runs
  // again when the box or the text changes, since either can alter the fit.
  useLayoutEffect(() => {
    const { offsetWidth: width, offsetHeight: height } = root.current!;
    setPlace(placeTooltip(box, { width, height }, { width: window.innerWidth, height: window.innerHeight }));
  }, [box, text]);
  const { label, keycaps } = parseTooltipText(text);
  const { left, top, isBelow } = place;
  return (
    <ThemedPortal>
      <div
        ref={root}
        role="tooltip"
        data-testid="hover-tooltip"
        {...ROOT_MARK}
        className="agent-pop-in float popup tip"
        style={{ left, top, "--agent-pop-origin": isBelow ? "top center" : "bottom center" } as CSSProperties}
      >
        <span>{label}</span>
        <Keycaps keys={keycaps} />
      </div>
    </ThemedPortal>
  );
}
