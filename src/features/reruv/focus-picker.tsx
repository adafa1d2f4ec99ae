/*
 * Lets the user pick a notebook for one message, or create one on the spot, and files the message
 * there. Both ways run through the same action, which closes the sheet with the result of
 * addToFocus. That result is false when the message was refused, so closing doesn't mean that it
 * was filed.
 */
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { reservedNameCheck } from "#records/zidure/reserved-names.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./reruv.module.css";
import type { ToFile } from "./show-focus-picker.ts";

/** Closes with whether the message is in the chosen notebook. */
export function FocusPicker({ conversation, message, close }: ToFile & PageProps<boolean>) {
  const here = usePlace();
  const { contacts, reruv } = here.app;
  const notebooks = useApp(() => reruv.focusConversations);
  // Called without a notebook by the line for a new one, which then asks for a name first. If that
  // yields no notebook, the sheet stays open and another can be picked.
  const file = useAction(async (chosen?: Conversation) => {
    const notebook = chosen ?? (await createNotebook());
    if (notebook && !here.gone) close(await reruv.addToFocus(notebook.contact.id, conversation, message));
  });

  // Gives nothing when the prompt ends without a name.
  async function createNotebook(): Promise<Conversation | undefined> {
    const name = await velmuraPrompt(here, {
      icon: "centerFocusStrong",
      title: "New Reruv",
      hint: "e.g. Finance, Health",
      capitalization: "words",
      validate: reservedNameCheck("Reruv name"),
    });
    // The prompt may outlast the place it was opened from; then no notebook is created, as nothing
    // could be filed into it from here.
    return name && !here.gone ? reruv.createFocus(name) : undefined;
  }

  return (
    <div className={styles.picker}>
      <header>
        <GradientIcon name="centerFocusStrong" />
        <Text as="h2">Add to Reruv</Text>
      </header>
      <div className={styles.choices}>
        {notebooks.length === 0 && <Text as="p">No Focuses yet — create one below.</Text>}
        {notebooks.map((notebook) => (
          <button
            key={notebook.contact.id}
            type="button"
            className={styles.row}
            onClick={() => file.run(notebook)}
          >
            <Avatar of={notebook} size={38} />
            <Text verbatim maxLines={1} className={styles.name}>
              {contacts.contactDisplay(notebook.contact)}
            </Text>
          </button>
        ))}
      </div>
      <SheetLine icon="addCircleOutline" label="Create new Reruv" onTap={() => file.run()} />
    </div>
  );
}
