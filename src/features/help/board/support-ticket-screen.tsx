/*
 * Shows the form for a support ticket and, once the ticket is filed, its code. The draft and the
 * code belong to `help.posts`, not to the page, so both are there again when the page is reopened.
 * Each edit goes to that store and to local state; sending calls `fileTicket`, which stores the
 * code and announces the change, and the screen then swaps the form for `Submitted`. The code
 * stays until the user presses Done.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { type BoardMeta, defaultBoardMeta } from "#net/api/board-api.ts";
import { mostInPost, type WrittenTicket } from "#records/board.ts";
import { useApp } from "#ui/app-scope.tsx";
import { copyText } from "#ui/copy-text.ts";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { VelmuraSelect } from "#ui/elements/choosers/select.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { BoardPage, CountedField, Labelled, SendRow, SentCard } from "./board-form.tsx";
import styles from "./support-ticket-screen.module.css";

/**
 * Wordings for the known categories. The board decides which ones are offered, and a key without
 * an entry here is shown as it is.
 */
const categoryLabels = new Map([
  ["issue", "Issue"],
  ["vulnerability", "Vulnerability"],
  ["security", "Security"],
  ["feedback", "Feedback"],
]);

export function SupportTicketScreen({ close }: PageProps) {
  const { posts } = usePlace().app.help;
  const { categories, env } = useBoardMeta();
  // Read through `useApp`, so the page draws again when `fileTicket` or `codeTaken` reports a
  // change.
  const code = useApp(({ help }) => help.posts.ticketCode);
  // The kept draft only fills the first state. From then on `write` keeps the two equal.
  const [written, setWritten] = useState(posts.unsentTicket);
  const [error, setError] = useState<Words>();
  const { title, body, attach } = written;
  // The kept category may be missing from the board's list. With "issue" kept and a list of
  // "security" and "feedback", "security" is chosen; with an empty list, "issue" stays.
  const category = categories.includes(written.category)
    ? written.category
    : (categories[0] ?? written.category);
  // Stores the whole draft at every change, not at closing, because the page may be closed without
  // a chance to save.
  const write = (change: Partial<WrittenTicket>) => {
    const now = { ...written, ...change };
    posts.keepTicket(now);
    setWritten(now);
  };
  // Sends the category that is shown, which can differ from the one in the draft. On success there
  // is no error to set, and the stored code brings up the next view.
  const send = useAction(async () => {
    setError(undefined);
    setError((await posts.fileTicket({ title, body, category }, attach)).error);
  });
  const { busy } = send;
  // `env` fills the {0} in the sentence; without it, the board is simply called public.
  const intro: Words = env
    ? ["Filed on the {0} board and confirmed as yours — no phone number, no email, ever.", env]
    : "Filed on the public board and confirmed as yours — no phone number, no email, ever.";

  // The page can't be left while sending: whoever left then would never see the code.
  return (
    <BoardPage title="Contact support" intro={intro} holds={busy}>
      {code ? (
        <Submitted code={code} close={close} />
      ) : (
        <>
          <Labelled label="Category">
            <VelmuraSelect
              name="Category"
              value={category}
              options={categories}
              labelOf={(key) => categoryLabels.get(key) ?? verbatim(key)}
              onChanged={(category) => busy || write({ category })}
            />
          </Labelled>
          <CountedField
            name="Title"
            value={title}
            onChange={(title) => write({ title })}
            maxLength={mostInPost.title}
            readOnly={busy}
          />
          <CountedField
            name="What happened, and what you expected"
            value={body}
            onChange={(body) => write({ body })}
            minLines={4}
            maxLines={10}
            maxLength={mostInPost.body}
            readOnly={busy}
          />
          <AttachSwitch value={attach} onChanged={(attach) => busy || write({ attach })} />
          <SendRow label="Send to support" error={error} send={send} />
          <SupportPageLink />
        </>
      )}
    </BoardPage>
  );
}

/**
 * Falls back to the default description as long as the board's own has not been read, so the form
 * can be used at once.
 */
function useBoardMeta(): BoardMeta {
  const { board } = usePlace().app;
  return useRead(() => board.meta(), [board]).value ?? defaultBoardMeta;
}

/**
 * Takes the value and its handler as one object and passes both on to the switch tile unchanged.
 */
function AttachSwitch(attach: { value: boolean; onChanged: (value: boolean) => void }) {
  const here = usePlace();
  // Exports the log at the moment of the tap. Filing exports it again, so the attached log can
  // hold newer lines than the preview.
  const previewLog = useAction(async () => {
    const log = await here.app.program.platform.eventLog.export();
    // The page may have been closed during the export, and a sheet must not open from a place that
    // is gone.
    if (!here.gone) await showVelmuraSheet(here, LogPreview, { log }, { title: "What gets attached" });
  });
  return (
    <div>
      <VelmuraSwitchTile
        title="Attach diagnostics"
        subtitle="Sent automatically with this ticket when you tap Send — this session’s on-device event log and the end of the last one, no message content, no :Handles. "
        contentPadding={0}
        {...attach}
      />
      <button type="button" className={styles.link} onClick={previewLog.run}>
        <Text>See what's in it</Text>
      </button>
    </div>
  );
}

function LogPreview({ log }: { log: string }) {
  // Splitting an empty text still gives one piece, so an empty log needs its own case to count as
  // 0 lines. "a", a line break and "b" give 2 lines and 3 characters.
  const lines = log ? log.split("\n").length : 0;
  return (
    <div className={styles.preview}>
      <Text as="p" className={styles.count}>
        {`${lines} lines · ${log.length} characters — on this device only until you tap Send.`}
      </Text>
      <div ref={scrollable} className={styles.log} data-testid="attached-log">
        <Text selectable verbatim={log !== ""}>
          {log || "(nothing logged yet this session)"}
        </Text>
      </div>
    </div>
  );
}

/**
 * Stands below the form as well as on the card with the code, so a user with an earlier ticket
 * finds the replies without filing a new one.
 */
function SupportPageLink() {
  const { board, program } = usePlace().app;
  const page = board.supportPage;
  const open = useAction(() => program.platform.desk.open(page));
  return (
    <button type="button" className={styles.page} onClick={open.run}>
      <Text slots={[page]}>{"Read replies at {0}"}</Text>
    </button>
  );
}

/**
 * Offers the code for selecting and copying. Nothing but Done gives it up, so closing the page in
 * another way keeps it.
 */
function Submitted({ code, close }: { code: string } & PageProps) {
  const here = usePlace();
  const copy = useAction(() => copyText(here, code, "Ticket code copied"));
  // Closes first. `codeTaken` removes the code and redraws, which would put the empty form on a
  // page that is still open.
  function done(): void {
    close();
    here.app.help.posts.codeTaken();
  }
  return (
    <>
      <SentCard title="Submitted.">
        <Text verbatim selectable className={styles.code} data-testid="ticket-code">
          {code}
        </Text>
        <Text as="p" className={styles.note}>
          Save this code — it is the ONLY key to your ticket; nobody can look it up for you. Replies appear on
          the support page under this code.
        </Text>
        <SupportPageLink />
        <VelmuraButtonBar fullWidth>
          <VelmuraButton label="Copy code" icon="contentCopy" onPressed={copy.run} />
        </VelmuraButtonBar>
      </SentCard>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Done" kind="secondary" onPressed={done} />
      </VelmuraButtonBar>
    </>
  );
}
