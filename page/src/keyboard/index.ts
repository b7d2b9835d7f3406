export { confirmTypedValue } from "./confirmTypedValue.ts";
export { isModalOpen } from "./decideBinding.ts";
export { dispatchCommand } from "./dispatchCommand.ts";
export {
  EDITOR,
  focusOnPurpose,
  giveKeysToEditor,
  hasFocusRing,
  isEditableTarget,
  isFocusMovedByKeys,
  isGoingByTab,
  selectedPageText,
  takesKeys,
  trackFocusSource,
} from "./focusedElement.ts";
export { heldKey } from "./heldKey.ts";
export { DOUBLE_CLICK_REACH_PX, isPointerHeld, unlessHeld } from "./heldPointer.ts";
export { forgetFocus, goBackFrom } from "./keepFocus.ts";
export { detectKeyboardPlatform, type KeyboardPlatform } from "./keyboardPlatform.ts";
export {
  bindKeyboardCommandContext,
  onKeyObserved,
  pushEscapeHandler,
  registerFocusSurface,
  registerKeyHandler,
} from "./keyboardRouter.ts";
export { formatShortcutLabel, parseKeyChord } from "./keyChord.ts";
export { matchesKeyChord, type PressedKey } from "./matchKeyChord.ts";
export { refusedCopies } from "./pressedBeside.ts";
export {
  type KeyboardCommandContext,
  type KeyboardScope,
  type KeyHandler,
  keyboardCommandContext,
  keyboardRouterState,
  type Latest,
  type SurfaceCommands,
} from "./routerState.ts";
export { AWAITS_TYPING, isTypedAhead } from "./typedAhead.ts";
