/*
 * Lays out the people on a call in one of four ways: one member alone, one large with the rest
 * beside them, a note that nobody has joined, or an even grid. The choice follows from the view
 * and the member list passed in. Tiles report a new view through a callback instead of changing
 * it, so the owner of the view decides what is drawn next. The grid measures its own box and picks
 * its columns from that.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar, MyAvatar } from "#ui/avatars/avatar.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { ShownGroupCall, ShownMember } from "../call/shown-group-call.ts";
import { fitCallTiles, tileGap } from "./fit-call-tiles.ts";
import { ParticipantTile } from "./participant-tile.tsx";
import styles from "./stage.module.css";
import { enterFullStage, type StageView, togglePin } from "./stage-view.ts";

interface StageProps {
  call: ShownGroupCall;
  view: StageView;
  /** The names are shown over a full stage. */
  overlay: boolean;
  onView: (view: StageView) => void;
}

/** A tile below this side would be too small to see anybody in it, so they scroll in its place. */
const smallestTile = 96;
const largestTile = 240;
const wideStage = 700;

/** Everybody on the call: side by side, or one of them large. */
export function Stage({ call, view, overlay, onView }: StageProps) {
  const { members } = call;
  // A pinned member who has left isn't found, so the layout falls through to the grid or the
  // waiting note even if the view still names them.
  const pinned = members.find(({ id }) => id === view.pinned);
  const tile = (member: ShownMember, compact = false) => (
    <MemberTile
      key={member.id}
      member={member}
      view={view}
      overlay={overlay}
      compact={compact}
      onView={onView}
    />
  );
  // Must come before the next case, which would also match. The user's own tile is left out here.
  if (pinned && view.fullStage) return <div className={styles.full}>{tile(pinned)}</div>;
  if (pinned) {
    return (
      <div className={styles.pinned}>
        <div className={styles.large}>{tile(pinned)}</div>
        <div className={styles.others}>
          {members
            .filter((member) => member !== pinned)
            .map((member) => (
              <div key={member.id}>{tile(member, true)}</div>
            ))}
          <div>
            <SelfTile call={call} compact />
          </div>
        </div>
      </div>
    );
  }
  if (members.length === 0) {
    return (
      <div className={styles.waiting}>
        <ProgressRing size={26} stroke={2} />
        <Text>Waiting for members to join…</Text>
      </div>
    );
  }
  // One more than the members, for the user's own tile.
  return (
    <Grid count={members.length + 1}>
      <SelfTile call={call} />
      {members.map((member) => tile(member))}
    </Grid>
  );
}

function Grid({ count, children }: { count: number; children: React.ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const { width, height } = useBox(box);
  // The size limit is passed from a width of 700 on; a narrower box gives none.
  const { columns, side } = fitCallTiles(count, width, height, width >= wideStage ? largestTile : undefined);
  const fits = side >= smallestTile;
  // Tiles that would be too small get between 2 and 6 columns, one per 110 of width: 400 wide
  // gives 3, 200 gives 2 and 1000 gives 6.
  const across = fits ? columns : Math.min(6, Math.max(2, Math.floor(width / 110)));
  // Fitted tiles get a fixed side and a grid exactly as wide as they and their gaps: 3 columns of
  // 120 make 360 plus two gaps. Otherwise the columns share the full width.
  const style = {
    gridTemplateColumns: `repeat(${across}, ${fits ? `${side}px` : "minmax(0, 1fr)"})`,
    width: fits ? columns * side + (columns - 1) * tileGap : "100%",
  };
  // The outer box is rendered even before its width is known, because it is what gets measured.
  // The tiles wait for a width above 0, so they aren't drawn at a wrong size first.
  return (
    <div ref={box} className={styles.box}>
      {width > 0 && (
        <div className={styles.grid} style={style} data-testid="gcall-tiles">
          {children}
        </div>
      )}
    </div>
  );
}

/**
 * Gives the content size of an element, and 0 by 0 until the first measurement. The effect doesn't
 * run again when the size changes, so the element has to be there from the first render on.
 */
function useBox(box: RefObject<HTMLElement | null>): { width: number; height: number } {
  const [size, setSize] = useState({ width: 0, height: 0 });
  useEffect(() => {
    if (!box.current) return;
    const observer = new ResizeObserver(([entry]) => {
      if (entry) setSize({ width: entry.contentRect.width, height: entry.contentRect.height });
    });
    // Observing reports the present size once by itself, so the first size needs no separate
    // reading.
    observer.observe(box.current);
    return () => observer.disconnect();
  }, [box]);
  return size;
}

interface MemberTileProps extends Pick<StageProps, "view" | "overlay" | "onView"> {
  member: ShownMember;
  compact: boolean;
}

/**
 * Turns a member and the view into a tile's properties. The overlay flag counts on a full stage
 * alone; elsewhere names are shown regardless. Enlarging is offered for someone who shares a
 * screen, and not on a compact tile.
 */
function MemberTile({ member, view, overlay, compact, onView }: MemberTileProps) {
  const { id, sharing } = member;
  const isPinned = view.pinned === id;
  return (
    <ParticipantTile
      label={member.label}
      avatar={<Avatar of={id} size={compact ? 36 : 64} />}
      track={member.videoTrack}
      connected={member.up}
      videoOn={member.videoOn}
      sharing={sharing}
      muted={member.muted}
      cameraOff={member.cameraOff}
      fullStage={isPinned && view.fullStage}
      overlay={!view.fullStage || overlay}
      compact={compact}
      pin={{ isOn: isPinned, toggle: () => onView(togglePin(view, id)) }}
      onEnlarge={sharing && !compact ? () => onView(enterFullStage(view, id)) : undefined}
      testId={`gcall-tile-${id}`}
    />
  );
}

/**
 * The user's own tile, which has no pin and can't be enlarged.
 */
function SelfTile({ call, compact = false }: { call: ShownGroupCall; compact?: boolean }) {
  const here = usePlace();
  const { calls } = useAppState();
  const lang = useLang();
  // While the screen is shared, the avatar stands in for the camera, even with the camera on. The
  // button to flip the camera goes away with the picture.
  const showsVideo = call.localVideoTrack !== undefined && call.cameraOn && !call.sharingScreen;
  return (
    <ParticipantTile
      label={lang.tx("You")}
      avatar={<MyAvatar size={compact ? 36 : 64} />}
      track={showsVideo ? call.localVideoTrack : undefined}
      connected
      videoOn={showsVideo}
      sharing={false}
      muted={call.muted}
      cameraOff={call.video && !call.cameraOn}
      compact={compact}
      mirrored={call.frontCamera}
      onFlip={
        showsVideo && !compact ? () => attempt(here, () => calls.live?.devices.switchCamera()) : undefined
      }
      testId="gcall-tile-self"
    />
  );
}
