/** A chat whose reply was cut off, and what was seen of it then. */
interface AwaitingResumeState {
  readonly awaitingResume: boolean;
  readonly frozenProgressSignature?: string;
}

interface ResumeInput {
  readonly isBusy: boolean;
  readonly isOnline: boolean;
  readonly signature?: string;
  readonly forceAwaitingResume: boolean;
}

export type AwaitingResumeByChat = ReadonlyMap<string, AwaitingResumeState>;

/** A wait lasts until more of the reply is seen, or the run ends. */
export function nextAwaitingResumeState(
  { isBusy, isOnline, signature, forceAwaitingResume }: ResumeInput,
  known: AwaitingResumeState = { awaitingResume: false },
): AwaitingResumeState {
  const now = { frozenProgressSignature: signature };
  if (!isBusy) return { awaitingResume: false, ...now };
  if (!isOnline || forceAwaitingResume) return { awaitingResume: true, ...now };
  return known.awaitingResume && signature === known.frozenProgressSignature
    ? known
    : { awaitingResume: false, ...now };
}

/** The same map when nothing has changed. */
export function updateAwaitingResumeByChat(
  byChat: AwaitingResumeByChat,
  chatId: string | null,
  input: ResumeInput,
): AwaitingResumeByChat {
  if (!chatId) return byChat;
  const known = byChat.get(chatId);
  const next = nextAwaitingResumeState(input, known);
  if (next.awaitingResume) {
    const isSame = known?.awaitingResume && known.frozenProgressSignature === next.frozenProgressSignature;
    return isSame ? byChat : new Map(byChat).set(chatId, next);
  }
  if (!known) return byChat;
  const others = new Map(byChat);
  others.delete(chatId);
  return others;
}
