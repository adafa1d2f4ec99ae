/*
 * Lists the circles a chat can be put into and closes with what the user tapped, without assigning
 * anything itself. The caller gets a circle, "none" to take the chat out, or "manage" to go on to
 * the list of circles. A new circle is first made through the name editor and then handed back
 * like an existing one, so the caller treats both alike.
 */
import type { PageProps } from "#core/pages.ts";
import type { CircleDef } from "#records/circle.ts";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { Text } from "#ui/text/text.tsx";
import { showCircleNameEditor } from "./circle-name-editor.tsx";
import styles from "./circle-sheets.module.css";
import { circleCountLabel } from "./circle-words.ts";
import { useCircles } from "./use-circles.ts";

/**
 * Callers compare with the two words first; whatever is left is a circle with an id.
 */
export type CirclePick = CircleDef | "none" | "manage";

export function CirclePicker({
  conversation,
  close,
}: { conversation: Conversation } & PageProps<CirclePick>) {
  const here = usePlace();
  const lang = useLang();
  const { id: chatId } = conversation.contact;
  const circles = useCircles();
  // An entry can point to a circle that no longer exists. Then currentId is undefined while
  // hasEntry is true: no line is ticked, but "Not in a circle" is still offered, so that the
  // leftover entry can be removed.
  const { currentId, hasEntry } = useApp((app) => ({
    currentId: app.circles.circleForContact(chatId)?.id,
    hasEntry: app.circles.hasEntry(chatId),
  }));
  // A leftover entry has no circle to take a name from, so the subtitle falls back to a general
  // phrase.
  const currentName = circles.find(({ id }) => id === currentId)?.name ?? lang.tx("its circle");

  async function makeNew(): Promise<void> {
    const made = await showCircleNameEditor(here);
    // The editor can end without a circle, and this place can go away while it is open. Closing
    // with a result makes sense only if neither happened.
    if (made && !here.gone) close(made);
  }

  return (
    <div>
      <Text as="p" className={styles.lead}>
        A circle groups your :Handles on this device only. Putting a chat in one changes none of its settings.
      </Text>
      {circles.map(({ members, ...circle }) => {
        // The current circle is ticked and can't be tapped. The member names are split off above,
        // so close gets the plain circle without them.
        const isCurrent = circle.id === currentId;
        return (
          <SheetLine
            key={circle.id}
            icon={isCurrent ? "workspaces" : "workspacesOutlined"}
            label={verbatim(circle.name)}
            subtitle={circleCountLabel(members.length)}
            trailing={isCurrent && <Icon name="check" label={lang.tx("Selected")} />}
            disabled={isCurrent}
            onTap={() => close(circle)}
          />
        );
      })}
      {hasEntry && (
        <SheetLine
          icon="removeCircleOutline"
          label="Not in a circle"
          subtitle={["Take it out of {0} — the chat itself is untouched", currentName]}
          onTap={() => close("none")}
        />
      )}
      <SheetLine
        icon="add"
        label="New circle"
        subtitle="Name it, and this chat goes straight in"
        onTap={() => attempt(here, makeNew)}
      />
      <SheetLine
        icon="tune"
        label="Manage circles"
        subtitle="Rename, delete, add or remove :Handles"
        onTap={() => close("manage")}
      />
    </div>
  );
}
