import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useWayBack } from "#ui/use-way-back.ts";
import { rowName } from "../list/row-name.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./hits-bar.module.css";

/** Leads from one result of a search to the next, while there are any. */
export function HitsBar() {
  const here = usePlace();
  const { conversation, hits } = useVisitState();
  const { count, index } = useVisit(() => ({ count: hits.all.length, index: hits.hitIndex }));
  const found = useApp((app) => {
    // As it is now: it may have been changed or unsent since it was found.
    const hit = hits.all[index];
    const message = hit && app.conversations.asItStands(conversation, hit);
    return message && rowName(app, conversation, { message });
  });
  useWayBack(count > 0, () => hits.clearHits());
  return (
    <>
      {/* By ear, nothing else tells where a search has led. What comes together with its words isn't read out. */}
      <p role="status" className={styles.unseen} data-testid="search-hit-said">
        {found}
      </p>
      {count > 0 && (
        <div className={styles.bar} data-testid="search-hits-bar">
          <VelmuraCapsule
            compact
            icon="arrowUpward"
            label="Previous"
            enabled={index > 0}
            onTap={() => attempt(here, () => hits.stepHit(-1))}
            testId="search-hits-prev"
          />
          <VelmuraCapsule
            compact
            icon="arrowDownward"
            label="Next"
            enabled={index < count - 1}
            onTap={() => attempt(here, () => hits.stepHit(1))}
            testId="search-hits-next"
          />
          <VelmuraCapsule
            compact
            icon="close"
            label="Clear"
            onTap={() => hits.clearHits()}
            testId="search-hits-clear"
          />
        </div>
      )}
    </>
  );
}
