/** What a frame offers to the page inside it. */
export interface FrameDoor {
  pageId: string;
  pageKey: string;
  /** Files whose paths the main process is looking up, by request. */
  heldFiles: Map<number, File[]>;
  /** Holds the file that is being dragged out. */
  dragField: HTMLInputElement;
  /** Where the page begins within the window, once a pointer has shown it. */
  pageCorner: { x: number; y: number } | null;
  /** Whether a menu line took the keystroke. */
  takeKey(event: KeyboardEvent): boolean;
  /** Takes the wheel when it is turned with Ctrl and nobody else had a use for it. */
  takeWheel(event: WheelEvent): void;
}
