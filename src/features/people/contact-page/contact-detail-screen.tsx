/*
 * Shows a contact's header, a bar of action buttons and two cards of rows, all filled from
 * contactRows. Each tap closes the page with the key of what was tapped, and whoever opened it
 * acts on that key. The page also closes itself, without a key, once its conversation no longer
 * exists.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import type { Conversation } from "#records/conversation.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppData } from "#ui/app-scope.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import styles from "./contact-detail-screen.module.css";
import { ContactHeader } from "./contact-header.tsx";
import { type ContactRow, contactRows } from "./contact-rows.ts";

/**
 * Taken from the rows themselves, so a new kind of row can be chosen here without a second list of
 * keys. The header's "avatar" has to be one of them too.
 */
type Key = ContactRow["key"];

/** Who a chat is with, and all that can be done with it. It changes nothing itself: it closes with what was chosen. */
export function ContactDetailScreen({
  conversation,
  close,
}: { conversation: Conversation } & PageProps<Key>) {
  const { actions, settings, dangers } = useAppData((app) => contactRows(app, conversation));
  const deleted = useApp(({ conversations }) => !conversations.has(conversation));
  // Closing changes state outside this component, so it waits for an effect instead of happening
  // during rendering.
  useEffect(() => {
    if (deleted) close();
  }, [deleted, close]);

  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar />}>
      <div className={styles.page} data-testid="contact-page">
        <ContactHeader conversation={conversation} onPicture={() => close("avatar")} />
        <GlassCard inset={4} radius={18}>
          <div className={styles.actions}>
            {actions.map(({ key, icon, title }) => (
              <TipButton
                key={key}
                className={styles.action}
                label={title}
                data-testid={`profile-action-${key}`}
                onClick={() => close(key)}
              >
                <GradientIcon name={icon} size={26} />
              </TipButton>
            ))}
          </div>
        </GlassCard>
        <RowCard rows={settings} choose={close} />
        <RowCard rows={dangers} choose={close} />
      </div>
    </PageScaffold>
  );
}

/**
 * The key goes into the row's test id unchanged, while the badge's id has its first underscore
 * turned into a hyphen: "delete_edit" gives "profile-row-delete_edit" and
 * "profile-delete-edit-badge". Tests rely on these forms.
 */
function RowCard({ rows, choose }: { rows: ContactRow[]; choose: (key: Key) => void }) {
  return (
    <GlassCard inset="6px 0" radius={18}>
      {rows.map(({ key, title, ...row }) => (
        <SheetLine
          key={key}
          {...row}
          label={title}
          testId={`profile-row-${key}`}
          badgeTestId={`profile-${key.replace("_", "-")}-badge`}
          onTap={() => choose(key)}
        />
      ))}
    </GlassCard>
  );
}
