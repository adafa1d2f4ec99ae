import { useEffect, useState } from "react";
import type { ForeignChat } from "#platform/archives.ts";
import { shownName } from "#records/shown-name.ts";
import { attempt } from "#ui/attempt.ts";
import { CardNote } from "#ui/elements/cards.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import type { OrgPerson } from "../records/person.ts";
import { personLabel } from "../screen/texts.ts";
import styles from "./archive.module.css";
import { OrgArchiveChatScreen } from "./archive-chat-screen.tsx";
import type { OpenedArchive, OrgArchive } from "./org-archives.ts";

/** The chats that one member's work backups held, for reading alone. */
export function OrgArchiveScreen({ person }: { person: OrgPerson }) {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const name = personLabel(person, useLang());
  const [{ done, total }, setProgress] = useState({ done: 0, total: 0 });
  const [found, setFound] = useState<OpenedArchive>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => {
    const leaving = new AbortController();
    let archive: OrgArchive | undefined;
    void attempt(here, async () => {
      const opened = await here.app.orgs.archives.openArchive(person, {
        onProgress: (done, total) => leaving.signal.aborted || setProgress({ done, total }),
        signal: leaving.signal,
      });
      archive = opened.archive;
      if (leaving.signal.aborted) await archive?.close();
      else setFound(opened);
    });
    return () => {
      leaving.abort();
      here.app.aside("org_archive_close_fail", Promise.resolve(archive?.close()));
    };
  }, []);
  return (
    <SettingsFrame title={verbatim(name)}>
      <CardNote
        text={[
          `Read only: what {0}’s work backups held, from your organisation’s own storage. Nothing here goes into your chats or stays on this ${word}.`,
          shownName(name),
        ]}
      />
      {found?.error !== undefined && <CardNote text={found.error} testId="org-archive-error" />}
      {!found && (
        <div className={styles.reading} role="status">
          <ProgressRing size={28} label="Loading…" />
          {total > 0 && <Text as="p">{`Reading backup ${Math.min(done + 1, total)} of ${total}`}</Text>}
        </div>
      )}
      {found?.archive?.chats.length === 0 && (
        <CardNote text="Their backups hold no chats yet." testId="org-archive-empty" />
      )}
      {found?.archive && found.archive.chats.length > 0 && <Chats archive={found.archive} name={name} />}
    </SettingsFrame>
  );
}

function Chats({ archive, name }: { archive: OrgArchive; name: string }) {
  const here = usePlace();
  const { chats, newest } = archive;
  const count = chats.reduce((sum, chat) => sum + chat.count, 0);
  const size = [
    chats.length === 1 ? "1 chat" : `${chats.length} chats`,
    count === 1 ? "1 message" : `${count} messages`,
  ].join(" · ");
  return (
    <>
      <Text as="p" className={styles.count} data-testid="org-archive-count">
        {`${size} · newest backup ${dayOf(newest)}`}
      </Text>
      <ListPanel>
        <RowsInSight name="Chats" items={chats} keyOf={({ id }) => id}>
          {(chat, tabIndex) => (
            <PanelRow
              icon="chatBubbleOutline"
              title={verbatim(chat.title)}
              subtitle={`${chat.count} · ${dayOf(chat.last)}`}
              tabIndex={tabIndex}
              onTap={() => openChat(chat)}
              testId={`org-archive-chat-${chat.id}`}
            />
          )}
        </RowsInSight>
      </ListPanel>
    </>
  );

  function openChat(chat: ForeignChat): void {
    void attempt(here, () => openSettingsPage(here, OrgArchiveChatScreen, { archive, chat, name }));
  }
}

function dayOf(time: number | undefined): string {
  return time === undefined ? "–" : sortableWhen(time).slice(0, 10);
}
