export { BareButton, Button, type ButtonVariant, IconButton, useKeptFocus } from "./Button.tsx";
export { type ConfirmRequest, confirmPromptHost, requestConfirm } from "./confirmPromptHost.ts";
export { type FrameStep, startFrameStep, useFrameStep } from "./frameLoop.ts";
export {
  type BeginGesture,
  DRAG_DISTANCE_PX,
  type Gesture,
  type GesturePoint,
  type GesturePress,
  runGesture,
  useGesture,
} from "./gesture.ts";
export { Icon, Spinner } from "./Icon.tsx";
export { ICON_SHAPES, type IconName } from "./iconShapes.ts";
export { ContextMenu, type ContextMenuEntry } from "./menu/ContextMenu.tsx";
export { DropdownSelect } from "./menu/DropdownSelect.tsx";
export { MenuButton } from "./menu/MenuButton.tsx";
export { MenuSubmenuItem } from "./menu/MenuSubmenuItem.tsx";
export {
  MENU_ITEM_ICON_CLASS,
  MENU_PANEL_CLASS,
  MENU_SECTION_LABEL_CLASS,
  MENU_SEPARATOR_CLASS,
  MENU_SHORTCUT_CLASS,
  MENU_TRAILING_ICON_CLASS,
  menuItemClassName,
} from "./menu/menuClasses.ts";
export {
  focusCheckedOrFirstMenuItem,
  focusFirstMenuItem,
  focusOpenedMenu,
  handleMenuKeyNavigation,
} from "./menu/menuItems.ts";
export {
  type AnchorPoint,
  isLeftByTab,
  useAnchoredMenuPosition,
  useDismissOnOutsidePress,
  useMenuPanelKeyboard,
  usePopoverPosition,
  useReturnFocus,
} from "./menu/popupHooks.ts";
export {
  chooseVerticalPlacement,
  clampPopupPosition,
  POPUP_GAP_PX,
  POPUP_VIEWPORT_MARGIN_PX,
} from "./menu/popupPlacement.ts";
export { useEscapeKey } from "./modal/escape.ts";
export {
  Modal,
  ModalBackdrop,
  ModalBody,
  ModalCloseButton,
  ModalFooter,
  ModalHeader,
  ModalPanel,
  ModalViewport,
} from "./modal/Modal.tsx";
export { ThemedPortal } from "./modal/ThemedPortal.tsx";
export { PlatformAdapterContext, usePlatformAdapter } from "./platformAdapter.ts";
export { RangeSlider } from "./RangeSlider.tsx";
export { RESIZE_SEPARATOR_SIZE, ResizeSeparator } from "./ResizeSeparator.tsx";
export { type RenameRequest, renamePromptHost, requestRename } from "./renamePromptHost.ts";
export { SegmentedControl, type SegmentedControlProps, Tabs } from "./SegmentedControl.tsx";
export { SelectField } from "./SelectField.tsx";
export { formatCommandShortcut, formatCommandTitle, formatGestureShortcut } from "./shortcuts/commandShortcuts.ts";
export { Keycaps } from "./shortcuts/Keycaps.tsx";
export { buildShortcutHelpSections, type ShortcutHelpSection } from "./shortcuts/shortcutHelp.ts";
export { splitShortcutAlternatives } from "./shortcuts/splitKeycaps.ts";
export { slideTo, stretchTo } from "./stillAnimations.ts";
export { Checkbox, Switch, type ToggleProps } from "./Toggles.tsx";
export { HoverTooltipLayer } from "./tooltip/HoverTooltipLayer.tsx";
export {
  ATTACK_SCALE,
  ControlBar,
  ControlCell,
  type ControlScale,
  CUTOFF_SCALE,
  centerCursorOnControl,
  clamp01,
  clampModDepth,
  createFrameCoalescer,
  createWheelSwipes,
  currentWheelSwipe,
  cutoffFromPosition,
  cutoffToPosition,
  DECAY_SCALE,
  DEVICE_CARD_HEIGHT,
  DEVICE_CARD_WIDTH,
  DetailEmptyState,
  DetailEmptyTabState,
  DISPLAY_FREQUENCY_GRID,
  deviceCardOpacity,
  displayFrequencyFromPosition,
  displayFrequencyToPosition,
  type EditGesture,
  EditGestureContext,
  EFFECT_PRESET_MENU_WIDTH,
  ENVELOPE_MAX_MS,
  type EnvelopeStage,
  envelopeFractionFromPosition,
  envelopeTimeToPosition,
  FILTER_CUTOFF_MAX_HZ,
  FILTER_CUTOFF_MIN_HZ,
  FILTER_RESPONSE_VIEW,
  filterPadPoint,
  filterResponseCurvePoints,
  filterResponseDb,
  formatEnvelopeTime,
  formatFrequency,
  formatMilliseconds,
  hasActiveModRoutes,
  InspectorActionButton,
  type InspectorActionButtonProps,
  InspectorField,
  InspectorHeaderAction,
  InspectorSection,
  InspectorSelectField,
  isModulationActive,
  knobToLevelDb,
  LevelSwitch,
  levelDbToKnob,
  MOD_MATRIX_SOURCES,
  ModMatrixCell,
  type ModMatrixRow,
  ModMeter,
  ModuleSurface,
  modMatrixRows,
  modRouteDepth,
  NUMBER_FIELD,
  OscillatorSwitch,
  ParamValueControl,
  type ParamValueControlProps,
  PowerToggle,
  RackDropdown,
  type RackDropdownProps,
  RELEASE_SCALE,
  readTypedNumber,
  removeModRoute,
  resonanceFromPosition,
  resonanceToPosition,
  revealRowOffset,
  SampleThumbnail,
  SampleWell,
  ScrubValueField,
  type ScrubValueFieldProps,
  SegmentedGroup,
  SegmentedTabs,
  setModRouteDepth,
  stepsNumber,
  touchedModTarget,
  useAnchoredPopupPosition,
  useDeviceEditGesture,
  useLatest,
  useSelectOnEntry,
  WaveformIcon,
  WaveformMorphControl,
  type WheelSwipe,
} from "./values/index.ts";
export { isOutOfSight, watchSight } from "./watchSight.ts";
