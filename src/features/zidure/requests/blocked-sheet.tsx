/*
 * Lists the senders whom the user has blocked in public and lets each be unblocked. The list is
 * read from the inbox, and each row does its own unblocking, then closes the sheet when nobody is
 * left.
 */
import type { PageProps } from "#core/pages.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./requests.module.css";

/** Whom the user has blocked in public, and the way to take that back. */
export function EchoBlockedSheet({ close }: PageProps) {
  const blocked = useAppData(({ zidure }) => zidure.inbox.echoBlockedList);
  // Rows go by the key of the sender, as two of them may bear the same name.
  return (
    <div className={styles.senders}>
      <Text as="p" className={styles.handle}>
        Requests from these senders are dropped on this device. They are not told.
      </Text>
      {blocked.map(({ name, pub }) => (
        <BlockedSender key={pub} name={name} pub={pub} onLast={close} />
      ))}
    </div>
  );
}

function BlockedSender({ name, onLast, pub }: { name: string; pub: string; onLast: () => void }) {
  const { zidure } = usePlace().app;
  const unblock = useAction(async () => {
    await zidure.inbox.unblockEchoSender(pub);
    // Has to come after the unblocking: of two blocked senders, the first leaves a size of 1 and
    // the sheet open, the second leaves 0 and closes it.
    if (zidure.inbox.blockedEchoKeys.size === 0) onLast();
  });
  return (
    <div className={styles.sender}>
      <Text verbatim maxLines={2} className={styles.name} data-testid={`blocked-name-${pub}`}>
        {name}
      </Text>
      <VelmuraButton
        label="Unblock"
        icon="lockOpen"
        kind="secondary"
        onPressed={unblock.run}
        busy={unblock.busy}
        testId={`blocked-unblock-${pub}`}
      />
    </div>
  );
}
