/*
 * Lets the user pick the chats for the items that `ShareIn` offers at the moment, or discard those
 * items. Nothing is sent from here: the picked chats go to `close` and become the answer of the
 * page, on which its opener acts. The items are read live from the app, so the summary follows
 * what arrives or leaves while the sheet is open. A discard goes straight to `shareIn` and then
 * closes without an answer.
 */
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { VelmuraTargetPicker } from "../picker/target-picker.tsx";
import styles from "./share-in.module.css";
import { shareSummary } from "./share-in-texts.ts";

/** "raise" has it open anew, above what has covered it. */
export type ShareInAnswer = Conversation[] | "addContact" | "raise";

/** Asks where the shared items are to go. */
export function ShareInSheet({ close }: PageProps<ShareInAnswer>) {
  const here = usePlace();
  const lang = useLang();
  const items = useApp(({ sharing }) => sharing.shareIn.offered);
  // One item from another program is enough to make this true for the whole offer, even when
  // dropped items lie beside it.
  const stays = useApp(({ sharing }) => sharing.shareIn.staysWhenClosed);
  const targets = useApp(({ conversations }) => conversations.shareInTargets);

  const discard = useAction(async () => {
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: "Discard this share?",
      body:
        items.length === 1
          ? "The shared item is removed from Velmura. Nothing was sent."
          : ["The {0} shared items are removed from Velmura. Nothing was sent.", items.length],
      confirmLabel: "Discard",
      danger: true,
    });
    if (!confirmed) return;
    // `items` is the list this run began with, so what arrives while the question is open isn't
    // thrown away unasked. With 1 item in the question and 2 waiting at the answer, 1 goes and 1
    // stays.
    await here.app.sharing.shareIn.discardShareIn(items);
    close();
  });

  // The picker closes with chats, the empty view with "addContact". The latter leaves the items in
  // the queue, as its text promises.
  return (
    <VelmuraTargetPicker
      targets={targets}
      verb="Send to"
      titleIcon="send"
      onSend={close}
      header={
        <div className={styles.summary}>
          <GradientIcon name="iosShare" size={18} />
          <Text verbatim data-told data-testid="share-in-summary">
            {shareSummary(items, lang)}
          </Text>
        </div>
      }
      extraButtons={
        stays && (
          <VelmuraButton
            label="Discard"
            icon="deleteOutline"
            kind="danger"
            onPressed={discard.run}
            testId="share-in-discard"
          />
        )
      }
      barNote={stays ? "Closing keeps it for later" : undefined}
      barNoteKey="share-in-note"
      emptyView={
        <div className={styles.nobody}>
          <Text as="p">
            No :Handles to send to yet. Add one and come back — this share is kept for you until then.
          </Text>
          <VelmuraButton label="Add a :Handle" icon="personAdd" onPressed={() => close("addContact")} />
        </div>
      }
      testId="share-in-picker"
    />
  );
}
