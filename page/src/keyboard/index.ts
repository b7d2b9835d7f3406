export { isModalOpen } from "./decideBinding.ts";
export * from "./dispatchCommand.ts";
export { focusOnPurpose, isEditableTarget } from "./focusedElement.ts";
export * from "./keyboardPlatform.ts";
export * from "./keyboardRouter.ts";
export * from "./keyChord.ts";
export * from "./matchKeyChord.ts";
export {
  type FocusSurfaceOverrides,
  type KeyboardCommandContext,
  type KeyboardScope,
  type KeyHandler,
  keyboardCommandContext,
  keyboardRouterState,
  type Latest,
} from "./routerState.ts";
