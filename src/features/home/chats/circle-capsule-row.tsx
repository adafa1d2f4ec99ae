/*
 * Draws a row of capsules for choosing between all circles and a single one, with a button for
 * managing them at its end. The row reads only the ids of the circles, in their sorted order, and
 * each capsule looks up its own name. A tap hands a QuickView to the list, and the choice comes
 * back through `quick`, which decides the capsule that is marked.
 */
import { showCircles } from "#features/people/circles/show-circles.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { ChatList } from "./chat-list.ts";
import styles from "./circle-capsule-row.module.css";
import { allCircles, oneCircle, type QuickView } from "./quick-views.ts";

interface CapsuleProps {
  list: ChatList;
  quick: QuickView;
}

/** Above the chats while they are narrowed to circles: which of them is shown. */
export function CircleCapsuleRow(props: CapsuleProps) {
  const here = usePlace();
  // The "All" capsule isn't among these ids: it is rendered before them, without an id.
  const ids = useApp(({ circles }) => circles.circlesSorted.map(({ id }) => id));
  return (
    <div className={styles.row} data-testid="circle-capsules">
      <div className={styles.capsules}>
        <CircleCapsule {...props} />
        {ids.map((id) => (
          <CircleCapsule key={id} id={id} {...props} />
        ))}
      </div>
      <VelmuraCapsule
        label="Manage circles"
        icon="workspaces"
        showLabel={false}
        testId="circle-cap-manage"
        onTap={() => showCircles(here)}
      />
    </div>
  );
}

/** Without an id it stands for all circles. */
function CircleCapsule({ list, quick, id }: CapsuleProps & { id?: string }) {
  // Falls back to an empty string for "All", and for a circle that can't be found.
  const name = useApp(({ circles }) => circles.circle(id)?.name ?? "");
  // Built anew on each render, so the selected capsule is found by comparing ids, not views.
  const view = id === undefined ? allCircles : oneCircle({ id, name });
  return (
    <VelmuraCapsule
      label={id === undefined ? "All" : verbatim(name)}
      count={useApp(() => list.countOf(view))}
      selected={quick.circle?.id === id}
      testId={`circle-cap-${id ?? "all"}`}
      onTap={() => list.choose(view)}
    />
  );
}
