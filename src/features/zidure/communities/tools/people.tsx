/*
 * Shows the members of a community, or those banned from it, and lets the staff act on a row.
 * peopleOf fetches and joins the staff lists, useFetched keeps the result, and deedsFor works out
 * what the reader's role permits. A choice goes through act, which runs the matching entry of
 * deeds and then fetches the list again, so a row changes by refetching and not by a local edit.
 * An entry that gives false, as after a cancelled dialog, leaves the list alone.
 */
import type { ReactNode } from "react";
import { asInteger, asText } from "#core/json.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { type Lang, verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { dayLabel } from "#ui/language/time-labels.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { velmuraDialog } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type MenuItem, useMenu } from "#ui/over/popups/popup-menu.tsx";
import { Text } from "#ui/text/text.tsx";
import { v4TagOf } from "../../avatars/marks.ts";
import { WaveMark } from "../../avatars/wave-mark.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { v4MenuItem } from "../../elements/menu-item.ts";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import type { Decision } from "../staff/community-staff.ts";
import { pickBlockPeriod } from "./number-sheet.tsx";
import { ToolRow } from "./tool-row.tsx";
import { useActs } from "./use-acts.ts";
import { useFetched } from "./use-fetched.ts";

interface PeopleProps {
  community: string;
  /** Shows who is banned, rather than the members. */
  banned: boolean;
}

/**
 * blocked has three states: undefined is not blocked, 0 is blocked without end, and a positive
 * number is when the block ends.
 */
interface Person {
  readonly member: string;
  readonly role: string;
  /** Until when they can't post; 0 for no end. */
  readonly blocked: number | undefined;
}

type Deed = "appoint" | "demote" | "block" | "unblock" | "remove" | "unban";

/** Who belongs to a community, or is banned from it, and what the staff can do about them. */
export function People({ community, banned }: PeopleProps) {
  const here = usePlace();
  const lang = useLang();
  // peopleOf gives undefined when a list is missing, and useFetched then keeps the people it
  // already has.
  const { busy, reload, value: people } = useFetched(() => peopleOf(here, community, banned));
  const acts = useActs();
  const { marks } = here.app.zidure.communities;
  const role = useApp(({ zidure }) => zidure.communities.memberships.mine.get(community)?.role);

  // The member is the name of the work, so a second deed on the same person is dropped while one
  // runs, yet two different people can be dealt with at once.
  const act = ({ member }: Person, deed: Deed) =>
    acts.run(member, async () => {
      const done = await deeds[deed](here, community, member);
      // The reload is awaited inside the run, so the row stays busy until it ends. A deed that the
      // service refused gives true as well, and so reloads too.
      if (done && !here.gone) await reload();
    });

  function controlOf(person: Person, tabIndex: number): ReactNode {
    const common = { busy: acts.busy.has(person.member), tabIndex };
    if (banned)
      return (
        <VelmuraRowAction
          label="Unban"
          kind="secondary"
          onTap={() => void act(person, "unban")}
          {...common}
        />
      );
    // Your own row gets no menu, so nobody can demote or ban themselves from here.
    const offered = role && !marks.isMine(community, person.member) ? deedsFor(person, role) : [];
    if (offered.length === 0) return null;
    return <PersonMenu entries={offered} onDeed={(deed) => void act(person, deed)} {...common} />;
  }

  const title = banned ? "Banned Users" : "Approved Users";
  // people stays undefined until a fetch succeeds, so a failed first one leaves Waiting up with
  // busy false, not the words for an empty list.
  return (
    <ToolPage title={title} refresh={{ busy, onRefresh: reload }}>
      {!people ? (
        <Waiting busy={busy} />
      ) : people.length === 0 ? (
        <Nobody banned={banned} />
      ) : (
        <RowsInSight name={title} items={people} keyOf={({ member }) => member}>
          {(person, tabIndex) => (
            <>
              <ToolRow
                leading={<WaveMark mark={v4TagOf(person.member)} size={32} />}
                title={verbatim(v4TagOf(person.member).slice(0, 4))}
                lines={banned ? [] : linesOf(person, lang)}
                control={controlOf(person, tabIndex)}
                tabIndex={tabIndex}
                testId={`v4-person-${person.member}`}
              />
              <V4Hairline />
            </>
          )}
        </RowsInSight>
      )}
    </ToolPage>
  );
}

function Nobody({ banned }: Pick<PeopleProps, "banned">) {
  if (!banned) return <V4Empty icon="groups" title="No members yet" text="People you approve show here." />;
  const text = "People you ban show here, and you can unban them.";
  return <V4Empty icon="block" title="Nobody is banned" text={text} />;
}

interface PersonMenuProps {
  entries: readonly MenuItem<Deed>[];
  busy: boolean;
  onDeed: (deed: Deed) => void;
  tabIndex: number;
}

function PersonMenu({ entries, busy, onDeed, tabIndex }: PersonMenuProps) {
  const menu = useMenu();
  async function open(below: HTMLElement): Promise<void> {
    const chosen = await menu(below, { name: "More", entries });
    if (chosen) onDeed(chosen);
  }
  // aria-disabled only announces the state and doesn't stop clicks, so onClick checks busy itself.
  return (
    <IconButton
      icon="moreVert"
      size={22}
      label="More"
      aria-disabled={busy}
      tabIndex={tabIndex}
      onClick={({ currentTarget }) => busy || void open(currentTarget)}
    />
  );
}

/**
 * Blocks come as a list of their own and are joined to the people by member. The banned page shows
 * no blocks, so an empty array takes the place of that request.
 */
async function peopleOf({ app }: Place, community: string, banned: boolean): Promise<Person[] | undefined> {
  const { staff } = app.zidure.communities;
  const [people, blocks] = await Promise.all([
    staff.staffList(community, banned ? "banned" : "members"),
    banned ? [] : staff.staffList(community, "blocked"),
  ]);
  // Without the blocks, blocked members would look unblocked and be offered the wrong entry, so
  // one missing list fails both.
  if (!people || !blocks) return undefined;
  // An until that asInteger gives nothing for becomes 0, a block without end. Somebody absent from
  // this map gets undefined below, which means not blocked.
  const blocked = new Map(blocks.map(({ member, until }) => [member, asInteger(until) ?? 0]));
  // An item with no member is dropped by way of the empty array, since row keys, marks and deeds
  // all hang on that value.
  return people.flatMap((item) => {
    const member = asText(item.member);
    return member ? { member, role: asText(item.role) ?? "", blocked: blocked.get(member) } : [];
  });
}

/**
 * A role not listed here, "member" and the empty one included, is shown as Member.
 */
const roles = new Map([
  ["conductor", "Conductor"],
  ["co", "co-Conductor"],
]);

function linesOf({ blocked, role }: Person, lang: Lang): string[] {
  const lines = [lang.tx(roles.get(role) ?? "Member")];
  if (blocked === undefined) return lines;
  if (blocked <= 0) return [...lines, lang.tx("Blocked from posting")];
  return [...lines, `${lang.tx("Blocked from posting until:")} ${dayLabel(blocked, lang)}`];
}

/** What somebody with this role can do about another of the staff or a member. */
function deedsFor({ blocked, role }: Person, own: string): MenuItem<Deed>[] {
  if (role === "conductor") return [];
  const conducts = own === "conductor";
  // A co outranks members only. Facing another co it gets Unblock if that one is blocked, else an
  // empty list; facing an unblocked member it gets Block from posting and Ban. A conductor facing
  // an unblocked co gets Make member, Block from posting and Ban.
  const outranks = conducts || role === "member";
  const items: (MenuItem<Deed> | false)[] = [
    conducts && role === "member" && v4MenuItem("appoint", "shield", "Make co-Conductor"),
    conducts && role === "co" && v4MenuItem("demote", "person", "Make member"),
    blocked !== undefined
      ? v4MenuItem("unblock", "timerOutlined", "Unblock")
      : outranks && v4MenuItem("block", "timerOutlined", "Block from posting"),
    outranks && v4MenuItem("remove", "block", "Ban", { danger: true }),
  ];
  return items.filter((item) => item !== false);
}

/** What can be done with a member. Each tells the user how it went, and gives whether anything was done at all. */
const deeds: Readonly<Record<Deed, (here: Place, community: string, member: string) => Promise<boolean>>> = {
  appoint: decide("appoint"),
  demote: decide("demote"),
  unban: decide("unban"),
  async remove(here, community, member) {
    const confirmed = await velmuraDialog<boolean>(here, {
      icon: "block",
      title: "Ban this member?",
      body: (
        <>
          <WaveMark mark={v4TagOf(member)} size={32} letters />
          <Text as="p">
            They are removed and cannot take part, or ask to join again, until you unban them.
          </Text>
        </>
      ),
      actions: [
        { label: "Cancel", answer: false },
        { label: "Ban", answer: true, kind: "danger" },
      ],
      danger: true,
    });
    return confirmed === true && decide("remove")(here, community, member);
  },
  async block(here, community, member) {
    const days = await pickBlockPeriod(here, member);
    if (days === undefined || here.gone) return false;
    const refusal = await here.app.zidure.communities.staff.blockMember(community, member, days);
    tellOutcome(here, refusal, "Blocked from posting");
    return true;
  },
  async unblock(here, community, member) {
    const refusal = await here.app.zidure.communities.staff.unblockMember(community, member);
    tellOutcome(here, refusal, "Unblocked");
    return true;
  },
};

/** The list shows that it worked. */
function decide(decision: Decision) {
  // deeds calls decide while the module loads, above its definition, which works because function
  // declarations are hoisted; a const arrow in its place would throw.
  return async (here: Place, community: string, member: string): Promise<boolean> => {
    tellOutcome(here, await here.app.zidure.communities.staff.decide(community, member, decision));
    return true;
  };
}
