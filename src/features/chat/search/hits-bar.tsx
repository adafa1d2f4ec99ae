import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useInReach } from "#ui/reach.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { pageKeys } from "../list/list-place.ts";
import { rowName } from "../list/row-name.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./hits-bar.module.css";

/** Leads from one result of a search to the next, while there are any. */
export function HitsBar() {
  const here = usePlace();
  const { conversation, hits, list } = useVisitState();
  const { count, index } = useVisit(() => ({ count: hits.all.length, index: hits.hitIndex }));
  const found = useApp((app) => {
    // As it is now: it may have been changed or unsent since it was found.
    const hit = hits.all[index];
    const message = hit && app.conversations.asItStands(conversation, hit);
    return message && rowName(app, conversation, { message });
  });
  useWayBack(count > 0, () => hits.clearHits());
  const bar = useRef<HTMLElement>(null);
  useCursor(bar);

  const step = (by: 1 | -1) => attempt(here, () => hits.stepHit(by));

  /** What is typed goes into the message. */
  function press({ currentTarget, key, target }: KeyboardEvent): void {
    const turns = pageKeys[key];
    if (turns) list.turnPage(turns);
    else if (key === "Enter" && target === currentTarget) step(-1);
  }

  return (
    <>
      {/* By ear, nothing else tells where a search has led. What comes together with its words isn't read out. */}
      <p role="status" className={styles.unseen} data-testid="search-hit-said">
        {found}
      </p>
      {count > 0 && (
        <search
          ref={bar}
          className={styles.bar}
          tabIndex={-1}
          onKeyDown={press}
          data-testid="search-hits-bar"
        >
          <VelmuraCapsule
            compact
            icon="arrowUpward"
            label="Previous"
            enabled={index > 0}
            onTap={() => step(-1)}
            testId="search-hits-prev"
          />
          <VelmuraCapsule
            compact
            icon="arrowDownward"
            label="Next"
            enabled={index < count - 1}
            onTap={() => step(1)}
            testId="search-hits-next"
          />
          <VelmuraCapsule
            compact
            icon="close"
            label="Clear"
            onTap={() => hits.clearHits()}
            testId="search-hits-clear"
          />
        </search>
      )}
    </>
  );
}

/** The search gives the cursor to the bar, and so does each step. */
function useCursor(bar: RefObject<HTMLElement | null>): void {
  const asked = useVisit(({ hits }) => hits.cursorAsked);
  const inReach = useInReach();
  const given = useRef(0);
  useLayoutEffect(() => {
    if (!inReach || given.current === asked) return;
    given.current = asked;
    bar.current?.focus({ preventScroll: true });
  }, [bar, asked, inReach]);
}
