import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";

/** How near to its end the list counts as read to the end. */
const END_DISTANCE_PX = 48;

/** What waits for the user: a question, or something to allow. */
const WAITING = ".question-form, [data-actions]:has(.activity-actions button)";

interface StickToEnd {
  /** For the element that scrolls. What grows is its only child. */
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly onScroll: () => void;
  /** Goes to the end and stays there. */
  readonly follow: () => void;
  /** Whoever has scrolled up doesn't see that the agent can't go on without them. */
  readonly isWaitingBelow: boolean;
}

/** Keeps the newest message in view until the user scrolls away from it. Another chat opens at its end. */
export function useStickToEnd(chatId: string | null, messages: readonly unknown[], isShown: boolean): StickToEnd {
  const scroller = useRef<HTMLDivElement>(null);
  const isFollowing = useRef(true);
  const lastTop = useRef(0);
  const question = useRef<{ readonly shown: Element | null; hasReadOn: boolean }>({ shown: null, hasReadOn: false });
  const [isWaitingBelow, setWaitingBelow] = useState(false);
  const [{ onScroll, follow, keepUp }] = useState(() => {
    const noteWaiting = (list: HTMLElement) => {
      const waiting = list.querySelector(WAITING);
      const { bottom } = list.getBoundingClientRect();
      setWaitingBelow(waiting !== null && waiting.getBoundingClientRect().top >= bottom);
    };
    const keepUp = () => {
      const { current } = scroller;
      if (!current) return;
      if (!isFollowing.current) return noteWaiting(current);
      const waiting = current.querySelector(WAITING);
      if (waiting !== question.current.shown) question.current = { shown: waiting, hasReadOn: false };
      const hiddenAbove = () =>
        waiting ? Math.max(0, current.getBoundingClientRect().top - waiting.getBoundingClientRect().top) : 0;
      // Who answers a long question changes it with each choice, and stays at that choice.
      if (question.current.hasReadOn && hiddenAbove() > 0) return;
      current.scrollTop = current.scrollHeight;
      // Nobody can answer what they haven't read: when it is longer than the view, its beginning is shown.
      current.scrollTop -= hiddenAbove();
      // Another chat may be shorter: its end lies above the last one's, and nobody has scrolled up.
      lastTop.current = current.scrollTop;
    };
    return {
      keepUp,
      onScroll() {
        const { current } = scroller;
        if (!current) return;
        const { scrollTop, scrollHeight, clientHeight } = current;
        // What has grown lies below, and this event may come before the list has followed it: only who scrolls up leaves.
        if (scrollHeight - scrollTop - clientHeight <= END_DISTANCE_PX) isFollowing.current = true;
        else if (scrollTop < lastTop.current - 2) isFollowing.current = false;
        if (question.current.shown && scrollTop > lastTop.current + 2) question.current.hasReadOn = true;
        lastTop.current = scrollTop;
        noteWaiting(current);
      },
      follow() {
        isFollowing.current = true;
        question.current.hasReadOn = false;
        setWaitingBelow(false);
        keepUp();
      },
    };
  });
  // The place in one chat says nothing about another.
  useLayoutEffect(follow, [chatId]);
  // What is new lies at the end.
  useLayoutEffect(keepUp, [messages]);
  useEffect(() => {
    const { current } = scroller;
    if (!isShown || !current) return;
    const observer = new ResizeObserver(keepUp);
    observer.observe(current);
    if (current.firstElementChild) observer.observe(current.firstElementChild);
    return () => observer.disconnect();
  }, [isShown, keepUp]);
  return { scroller, onScroll, follow, isWaitingBelow };
}
