import type { Picture } from "#records/media/picture.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { PublicPicture } from "../../media/public-picture.tsx";
import { addresses } from "../../service/echo-api.ts";
import styles from "./identity.module.css";

interface CommunityBannerProps {
  info: Pick<CommunityInfo, "id" | "banner">;
  /** One that was just chosen and isn't uploaded yet. */
  picked?: Picture | undefined;
}

/** The wide picture of a community. It fills what it lies in, with a quiet ground where there is none. */
export function CommunityBanner({ info, picked }: CommunityBannerProps) {
  const ground = <span className={styles.ground} data-testid="v4-c-banner-default" />;
  return (
    <span className={styles.banner}>
      {picked ? (
        <BytesPicture bytes={picked} broken={ground} />
      ) : info.banner ? (
        <PublicPicture address={addresses.banner(info.id, info.banner)} waiting={ground} broken={ground} />
      ) : (
        ground
      )}
    </span>
  );
}
