/*
 * Lists the waiting requests as cards, or says why there are none, and offers the blocked senders
 * as long as a key is blocked. Opening the page forces a fetch, and what it brings reaches the
 * list through useApp. While the page is in sight, fresh requests are marked as seen.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { useInSight } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Band } from "../elements/forms/rules.tsx";
import { RequestCard } from "./request-card.tsx";
import styles from "./requests.module.css";
import { showEchoBlockedSheet } from "./show-blocked.ts";
import { whyNone } from "./why-none.ts";

/** Lists who asks the user to talk, the newest first. */
export function EchoRequestsScreen({ close }: PageProps) {
  const app = useAppState();
  const here = usePlace();
  const requests = useApp(({ zidure }) => zidure.requests.voiceRequests);
  const { anyBlocked, isFresh, why } = useApp(({ zidure }) => ({
    anyBlocked: zidure.inbox.blockedEchoKeys.size > 0,
    isFresh: zidure.requests.requestsFresh,
    why: whyNone(zidure.profile.myVoice?.dm),
  }));
  // The void makes the arrow return undefined. Without it React would be given the promise of the
  // fetch where it expects a cleanup function or nothing.
  useEffect(() => void app.zidure.inbox.fetchVoiceRequests({ force: true }), [app]);
  // Requests that come while the user has the list before them count as seen too.
  const isSeen = useInSight() && isFresh;
  // Marking changes the app's state, so it waits for an effect instead of happening while the page
  // renders. It ends the freshness, so isSeen falls back to false, and the next request that comes
  // turns it true and runs the effect again.
  useEffect(() => {
    if (isSeen) app.zidure.requests.markRequestsSeen();
  }, [app, isSeen]);
  const back = <BackButton data-testid="requests-back" onClick={() => close()} />;
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Message requests" leading={back} />}>
      <div className={styles.list} data-testid="requests-list">
        {requests.map((request) => (
          <div key={request.id}>
            <RequestCard here={here} request={request} />
            <V4Band />
          </div>
        ))}
        {requests.length === 0 && (
          <Text as="p" className={styles.none}>
            {why}
          </Text>
        )}
        {anyBlocked && (
          <div className={styles.blocked}>
            <VelmuraButton
              label="Blocked senders"
              icon="block"
              kind="secondary"
              onPressed={() => void showEchoBlockedSheet(here)}
              testId="requests-blocked"
            />
          </div>
        )}
      </div>
    </PageScaffold>
  );
}
