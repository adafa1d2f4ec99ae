/*
 * Lays out the Calls tab: an app bar with a button for each view, and below it the body of the
 * chosen one. `useCallsView` holds the choice and the props in `shown`, which go to body and menu
 * alike, and `callsViews` says what each view consists of. Beside the drawing, `useSeenCalls`
 * marks missed calls as seen.
 */
import { useEffect } from "react";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { FilterTitle } from "#ui/elements/choosers/filter-row.tsx";
import { tr } from "#ui/language/tr.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useInSight } from "#ui/reach.tsx";
import { useTwoPane } from "#ui/two-pane.tsx";
import styles from "./calls-screen.module.css";
import { callsViews } from "./calls-views.tsx";
import { type CallsViewName, useCallsView } from "./use-calls-view.ts";

/** The Calls tab: what calls have left here, and those that are planned. */
export function CallsScreen() {
  const { navigation } = useAppState();
  const hasWayBack = useApp(() => navigation.backToChat !== undefined);
  useSeenCalls();
  const { choose, shown, view } = useCallsView();
  const { Body, Button, Menu, title } = callsViews[view];
  const wayBack = hasWayBack && (
    <BackButton
      label="Back to the chat"
      data-testid="calls-back-to-chat"
      onClick={() => navigation.backToChatFromCalls()}
    />
  );
  // The buttons follow the order in which `callsViews` lists its keys. The cast is needed because
  // `Object.keys` is typed as plain strings.
  const views = (Object.keys(callsViews) as CallsViewName[]).map((name) => (
    <IconButton
      key={name}
      icon={callsViews[name].icon}
      size={24}
      label={callsViews[name].label}
      aria-pressed={name === view}
      className={styles.view}
      data-testid={`calls-view-${name}`}
      onClick={() => choose(name)}
    />
  ));
  const appBar = (
    <VelmuraAppBar
      title={
        <span data-testid="calls-title">
          <FilterTitle title={tr("nav_calls")} filter={title} />
        </span>
      }
      // As high as the bar of the chat beside it.
      tall={useTwoPane()}
      leading={wayBack}
      actions={
        <>
          {views}
          <span className={styles.menu}>{Menu && <Menu {...shown} />}</span>
        </>
      }
    />
  );
  return (
    <PageScaffold appBar={appBar}>
      <div className={styles.body}>
        <Body {...shown} />
        {Button && (
          <div className={styles.float}>
            <Button />
          </div>
        )}
      </div>
    </PageScaffold>
  );
}

/** Missed calls count as seen while the user has this tab before them. */
function useSeenCalls(): void {
  const app = useAppState();
  const inSight = useInSight();
  useEffect(() => {
    if (!inSight) return;
    const { calls, program } = app;
    const { front } = program.platform;
    // All three must hold: the app is in front, no call is going on, and there is something to
    // mark. If one fails nothing is lost, since the next notice asks again.
    const look = () => {
      if (front.inFront && calls.engine.phase === "idle" && calls.log.hasUnseenMissedCall)
        calls.log.markCallsSeen();
    };
    // Needed because a missed call may already be waiting when the tab comes into sight, with no
    // further change to report it. Both subscriptions end when the tab leaves sight.
    look();
    const ends = [app.listen(look), front.follow(look)];
    return () => {
      for (const end of ends) end();
    };
  }, [app, inSight]);
}
