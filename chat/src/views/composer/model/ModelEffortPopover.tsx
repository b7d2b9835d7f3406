/*
 * Shows the choice of model in a portal above or below its trigger, as presets or as the advanced
 * view. The content is measured and the panel around it placed by that, again after each resize or
 * scroll. The focus moves into the panel on opening and when the view changes. Escape and leaving
 * by Tab give the focus back before closing, while a press or focus outside just closes.
 */
import {
  Button,
  chooseVerticalPlacement,
  clampPopupPosition,
  focusCheckedOrFirstMenuItem,
  isLeftByTab,
  POPUP_GAP_PX,
  POPUP_VIEWPORT_MARGIN_PX,
  ThemedPortal,
  useEscapeKey,
  useLatest,
  useReturnFocus,
} from "@corvane/page/ui";
import {
  type CSSProperties,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { AdvancedModelView } from "./AdvancedModelView.tsx";
import { PresetPickerView } from "./PresetPickerView.tsx";
import type { ModelControl } from "./useModelControl.ts";

const PREFERRED_WIDTH_PX = 320;

interface ModelEffortPopoverProps {
  readonly control: ModelControl;
  readonly trigger: RefObject<HTMLElement | null>;
  readonly usesPointer: RefObject<boolean>;
  readonly onClose: () => void;
}

export function ModelEffortPopover({ control, trigger, usesPointer, onClose }: ModelEffortPopoverProps) {
  const panel = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const style = usePlacement(trigger, content);
  const hasPresets = control.presets.length > 0;
  // Without presets the simplified view would have no stops, so the advanced one is shown whatever
  // the control says, and the button that switches is left out.
  const isAdvanced = control.advanced || !hasPresets;
  const returnFocus = useReturnFocus(true, panel);
  function closeAndReturn() {
    returnFocus();
    onClose();
  }
  useEscapeKey(closeAndReturn, { modal: true });
  // The plain onClose leaves the focus where the user has put it. The trigger counts as inside: if
  // its pointerdown closed the popover, the click that follows would open it again.
  useCloseOutside([trigger, panel], onClose);
  // The other view has other controls.
  useLayoutEffect(() => {
    const { current } = panel;
    if (!current) return;
    const slider = current.querySelector<HTMLElement>("[role=slider]");
    // After a pointer the panel itself takes the focus. After a key it is a control: the slider if
    // the view has one, else an item of the menu.
    if (usesPointer.current) current.focus({ preventScroll: true });
    else if (slider) slider.focus({ preventScroll: true });
    else focusCheckedOrFirstMenuItem(current.querySelector("[role=menu]"));
  }, [isAdvanced]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // Set in the capture phase, before a control inside acts on the key. If that key switches the
    // view, the effect above already finds the right value.
    usesPointer.current = false;
    // From there, the browser takes the focus on.
    if (isLeftByTab(event.currentTarget, event)) closeAndReturn();
  }
  return (
    <ThemedPortal>
      <div
        ref={panel}
        role="dialog"
        aria-label="Model and effort"
        tabIndex={-1}
        className="agent-pop-in float popup model-popover scroll"
        style={style}
        onKeyDownCapture={onKeyDown}
        onPointerDownCapture={() => {
          usesPointer.current = true;
        }}
      >
        <div ref={content} className="model-popover-content">
          {isAdvanced ? <AdvancedModelView control={control} /> : <PresetPickerView control={control} />}
          {hasPresets && control.hasModels && (
            <Button variant="ghost" size="toolbar" onClick={() => control.setAdvanced(!isAdvanced)}>
              {isAdvanced ? "Show simplified" : "Show advanced"}
            </Button>
          )}
        </div>
      </div>
    </ThemedPortal>
  );
}

/** Above the trigger where the popover fits there, and centred over it. Follows everything that moves one of the two. */
function usePlacement(trigger: RefObject<HTMLElement | null>, content: RefObject<HTMLElement | null>): CSSProperties {
  const [style, setStyle] = useState<CSSProperties>({});
  useLayoutEffect(() => {
    const place = () => {
      if (trigger.current && content.current) setStyle(placementOf(trigger.current, content.current));
    };
    place();
    // The content is observed, not the panel: maxHeight limits the panel, while the content still
    // tells how much height is wanted.
    const observer = new ResizeObserver(place);
    if (content.current) observer.observe(content.current);
    window.addEventListener("resize", place);
    // Scroll events of inner elements don't bubble. With capture the window hears of those too.
    window.addEventListener("scroll", place, { capture: true });
    return () => {
      observer.disconnect();
      window.removeEventListener("resize", place);
      window.removeEventListener("scroll", place, { capture: true });
    };
  }, [trigger, content]);
  return style;
}

function placementOf(trigger: HTMLElement, content: HTMLElement): CSSProperties {
  const { innerWidth: viewportWidth, innerHeight: viewportHeight } = window;
  const { top, bottom, left, width: triggerWidth } = trigger.getBoundingClientRect();
  const width = Math.min(PREFERRED_WIDTH_PX, viewportWidth - 2 * POPUP_VIEWPORT_MARGIN_PX);
  // Centres the panel: a trigger at 500 that is 100 wide gives 500 + 50 - 160 = 390 for a width of
  // 320. The clamp below has the last word.
  const x = left + triggerWidth / 2 - width / 2;
  const { openUp, maxHeight } = chooseVerticalPlacement({
    triggerTop: top,
    triggerBottom: bottom,
    preferredHeight: content.offsetHeight,
    boundTop: POPUP_VIEWPORT_MARGIN_PX,
    boundBottom: viewportHeight - POPUP_VIEWPORT_MARGIN_PX,
  });
  // Opened upwards, the panel is held by its bottom, so its edge stays at the trigger when its
  // height changes.
  return {
    width,
    maxHeight,
    left: clampPopupPosition({ x, y: 0, width, height: 0, viewportWidth, viewportHeight }).left,
    ...(openUp ? { bottom: viewportHeight - top + POPUP_GAP_PX } : { top: bottom + POPUP_GAP_PX }),
    transformOrigin: openUp ? "center bottom" : "center top",
  };
}

/** A press or the focus elsewhere closes it. */
function useCloseOutside(elements: readonly RefObject<HTMLElement | null>[], onClose: () => void): void {
  // The array is a new one with each render. Read through the ref, it doesn't make the effect
  // register its listeners again.
  const latest = useLatest({ elements, onClose });
  useEffect(() => {
    const check = ({ target }: Event) => {
      const isInside = latest.current.elements.some(({ current }) => current?.contains(target as Node));
      if (!isInside) latest.current.onClose();
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    document.addEventListener("pointerdown", check, options);
    document.addEventListener("focusin", check, options);
    return () => listening.abort();
  }, [latest]);
}
