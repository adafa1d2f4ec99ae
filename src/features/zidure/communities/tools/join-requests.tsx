/*
 * Lists the people waiting to join a community and lets each be approved or declined. Opening the
 * page refreshes the community's standing, but the list itself is read from the app's staff state,
 * so it can show before the refresh has ended. An answer goes from a row's buttons up to the page,
 * which sends it under that member's own busy mark. The name in each row is looked up separately,
 * so a request can be shown before its handle is known.
 */
import { useEffect, useMemo } from "react";
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { v4Ago } from "../../post-cards/ages.ts";
import { ToolPage } from "../elements/tool-page.tsx";
import type { JoinRequest } from "../staff/join-request.ts";
import styles from "./tools.module.css";
import { useActs } from "./use-acts.ts";
import { useFetched } from "./use-fetched.ts";

/** Who asks to be let into a community. */
export function JoinRequests({ community }: { community: string }) {
  const here = usePlace();
  const acts = useActs();
  const { reading, staff } = here.app.zidure.communities;
  // Only the busy mark and the reload are taken from the fetch. What it brings is seen through the
  // two reads below.
  const { busy, reload } = useFetched(() => reading.refreshStanding(community));
  // Tells "not known yet" from "known and empty". Without it an unloaded list would claim that
  // nobody is waiting.
  const areKnown = useApp(() => staff.areRequestsKnown(community));
  const requests = useApp(() => staff.requestsOf(community));
  // Filtering makes a new array each time, so the result is kept for as long as the requests stay
  // the same array.
  const asking = useMemo(() => requests.filter(({ state }) => state === "requested"), [requests]);

  // Keyed by member, so answering one request leaves the buttons of the others usable.
  const answer = ({ box, member }: JoinRequest, answer: "approve" | "decline") =>
    acts.run(member, async () => {
      // The box is handed over with an approval only; declining passes undefined in its place.
      const refusal = await staff.decide(community, member, answer, answer === "approve" ? box : undefined);
      tellOutcome(here, refusal, answer === "approve" ? "Approved" : "Declined");
    });

  // Waiting comes before the check for an empty list, as the list may be empty merely because it
  // isn't known. Rows are keyed by member, the same key that marks them busy.
  return (
    <ToolPage title="Requests" refresh={{ busy, onRefresh: reload }}>
      {!areKnown ? (
        <Waiting busy={busy} />
      ) : asking.length === 0 ? (
        <V4Empty icon="howToReg" title="Nobody is waiting" text="People who ask to join show here." />
      ) : (
        <RowsInSight name="Requests" items={asking} keyOf={({ member }) => member}>
          {(request, tabIndex) => (
            <>
              <Request
                community={community}
                request={request}
                tabIndex={tabIndex}
                busy={acts.busy.has(request.member)}
                onAnswer={(given) => void answer(request, given)}
              />
              <V4Hairline />
            </>
          )}
        </RowsInSight>
      )}
    </ToolPage>
  );
}

/**
 * Busy belongs to this one request, not to the whole page. The tabIndex comes from the list and is
 * given to the row and both its buttons.
 */
interface RequestProps {
  community: string;
  request: JoinRequest;
  busy: boolean;
  onAnswer: (answer: "approve" | "decline") => void;
  tabIndex: number;
}

function Request({ community, request, busy, onAnswer, tabIndex }: RequestProps) {
  const lang = useLang();
  const { at, member, note } = request;
  // Worked out from the app's clock within useApp, so the age is measured against the same time as
  // the rest of the app.
  const age = useApp(({ clock }) => v4Ago(at, clock.now(), lang));
  // Bidi characters are taken out of the note, so that it can't reorder the age written after it.
  // Empty parts are dropped: with no note the line is just the age, without a dot before it. While
  // busy, "Decline" loses its handler and "Approve" shows the busy mark, so a second answer isn't
  // started from "Decline".
  return (
    <div className={styles.request} tabIndex={tabIndex} data-testid={`v4-req-${member}`}>
      <span className={styles.texts}>
        <RequesterName community={community} request={request} />
        <Text verbatim maxLines={2} className={styles.note} dir="auto">
          {[withoutBidi(note), age].filter(Boolean).join(" · ")}
        </Text>
      </span>
      <span className={styles.answers}>
        <VelmuraRowAction
          label="Decline"
          kind="danger"
          onTap={busy ? undefined : () => onAnswer("decline")}
          tabIndex={tabIndex}
          testId={`v4-req-decline-${member}`}
        />
        <VelmuraRowAction
          label="Approve"
          onTap={() => onAnswer("approve")}
          busy={busy}
          tabIndex={tabIndex}
          testId={`v4-req-approve-${member}`}
        />
      </span>
    </div>
  );
}

/** The @handle that they have sealed for the staff. It is looked up once the request comes into sight. */
function RequesterName({ community, request }: Pick<RequestProps, "community" | "request">) {
  const { requesters } = useAppState().zidure.communities;
  const { member } = request;
  // Undefined until something is known about this member. An entry without a handle means that the
  // lookup ended and found none.
  const who = useApp(() => requesters.known(community, member));
  // Runs after the row is drawn and again when the community or the request object changes.
  // Whatever lookUp returns is given to React as the effect's cleanup.
  useEffect(() => requesters.lookUp(community, request), [community, request, requesters]);
  const testId = `v4-req-name-${member}`;
  // Two cases share this text, and data-known tells them apart: "false" while it says "Opening…",
  // "true" when no handle came.
  if (who?.handle === undefined)
    return (
      <Text className={styles.nameless} data-known={who !== undefined} data-testid={testId}>
        {who ? "No @handle came with this request" : "Opening…"}
      </Text>
    );
  // From here on there is a handle. It also stands in for a missing name, and then shows twice,
  // once plain and once with its @.
  return (
    <span className={styles.requester} data-testid={testId}>
      <Text verbatim as="strong" maxLines={1}>
        {who.name ?? who.handle}
      </Text>
      <Text verbatim maxLines={1} className={styles.handle}>{`@${who.handle}`}</Text>
    </span>
  );
}
