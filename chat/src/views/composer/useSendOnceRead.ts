import { useEffect, useState } from "react";
import type { ComposerAttachment } from "../../state/composerAttachmentsSlice.ts";

type Delivery = "send" | "steer";

interface ComposedMessage {
  readonly chatId: string | null;
  readonly text: string;
  readonly chips: readonly ComposerAttachment[];
}

interface SendOnceRead {
  readonly isReading: boolean;
  readonly isDue: boolean;
  readonly defer: (delivery: Delivery) => void;
}

/** For Enter while an attached file is still read: the message goes as soon as that is over, unless it is changed before. */
export function useSendOnceRead(
  { chatId, text, chips }: ComposedMessage,
  deliver: Readonly<Record<Delivery, () => void>>,
): SendOnceRead {
  const [due, setDue] = useState<{ readonly message: string; readonly delivery: Delivery } | null>(null);
  const message = JSON.stringify([chatId, text, chips.map(({ attachmentId }) => attachmentId)]);
  const isReading = chips.some(({ status }) => status === "preparing");
  const isSame = due?.message === message;
  useEffect(() => {
    if (!due || (isSame && isReading)) return;
    setDue(null);
    if (isSame) deliver[due.delivery]();
  });
  return { isReading, isDue: isSame && isReading, defer: (delivery) => setDue({ message, delivery }) };
}
