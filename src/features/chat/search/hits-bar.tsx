import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { rowName } from "../list/row-name.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";
import styles from "./hits-bar.module.css";

/** Leads from one result of a search to the next, while there are any. */
export function HitsBar() {
  const here = usePlace();
  const { conversation, hits } = useVisitState();
  const { count, index } = useVisit(() => ({ count: hits.all.length, index: hits.hitIndex }));
  const found = useApp((app) => {
    const message = hits.all[index];
    return message && rowName(app, conversation, { message });
  });
  if (count === 0) return null;
  return (
    <div className={styles.bar} data-testid="search-hits-bar">
      {/* By ear, nothing else tells where it has led. */}
      <p role="status" className={styles.unseen}>
        {found}
      </p>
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
  );
}
