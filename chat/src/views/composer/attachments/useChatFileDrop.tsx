/*
 * Lets an element take dropped files and tells whether some are being dragged over it. The hook
 * returns handlers to spread on that element; they share one flag, which dragging sets and leaving
 * or dropping clears.
 */
import { useDriverDropListener } from "@corvane/editors/media";
import { Icon } from "@corvane/page/ui";
import { type DragEvent, useState } from "react";

type DropHandler = (event: DragEvent<HTMLElement>) => void;

interface ChatFileDrop {
  readonly isDragging: boolean;
  /** For the element on which files can be dropped. */
  readonly dropProps: Partial<Record<"onDragEnter" | "onDragOver" | "onDragLeave" | "onDrop", DropHandler>>;
}

export function useChatFileDrop(
  onFiles: (files: readonly File[]) => void,
  { enabled = true }: { readonly enabled?: boolean } = {},
): ChatFileDrop {
  // Called before the check of `enabled`, so that the order of hooks stays the same when that
  // changes.
  useDriverDropListener();
  const [isDragging, setDragging] = useState(false);
  if (!enabled) {
    // Setting state while rendering makes React render again at once; the condition keeps this
    // from looping. Without it, the old flag would be back when dropping is enabled again.
    if (isDragging) setDragging(false);
    return { isDragging: false, dropProps: {} };
  }

  // Claims the event if it carries files; dragged text is left to others. Browsers allow a drop
  // only where the dragging events had their default prevented.
  const take = (event: DragEvent): boolean => {
    if (!event.dataTransfer.types.includes("Files")) return false;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = "copy";
    return true;
  };
  const onDrag: DropHandler = (event) => {
    if (take(event)) setDragging(true);
  };
  return {
    isDragging,
    dropProps: {
      onDragEnter: onDrag,
      onDragOver: onDrag,
      onDragLeave({ currentTarget, relatedTarget }) {
        // Leaving also fires when the pointer moves onto a child. `relatedTarget` is what it
        // enters, so the flag is cleared only if that lies outside, or is null.
        if (!currentTarget.contains(relatedTarget as Node | null)) setDragging(false);
      },
      onDrop(event) {
        if (!take(event)) return;
        setDragging(false);
        // Copied right away, as the browser empties the drag data once the event is over.
        const files = [...event.dataTransfer.files];
        if (files.length > 0) onFiles(files);
      },
    },
  };
}

export function AttachmentDropOverlay() {
  return (
    <div className="attachment-drop">
      <div>
        <Icon name="paperclip" />
        Drop to attach
      </div>
    </div>
  );
}
