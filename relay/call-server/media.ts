import {
  ReceiverEstimatedMaxBitrate,
  RTCPeerConnection,
  RTCRtpCodecParameters,
  RTCRtpHeaderExtensionParameters,
  RTP_EXTENSION_URI,
  RtcpPayloadSpecificFeedback,
} from "werift";

/** Where the packets of a call arrive. */
export interface MediaAddress {
  /** An address of this machine. */
  readonly own: string;
  /** Where callers reach it. */
  readonly seen: string;
}

const { audioLevelIndication, sdesMid, sdesRTPStreamID } = RTP_EXTENSION_URI;
const extension = (uri: string) => new RTCRtpHeaderExtensionParameters({ uri });

/** A connection that waits to be called at one address, and asks no outside server for anything. */
export function connect({ own }: MediaAddress): RTCPeerConnection {
  return new RTCPeerConnection({
    iceLite: true,
    iceServers: [],
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: [own],
    iceInterfaceAddresses: { udp4: own },
    bundlePolicy: "max-bundle",
    codecs: {
      audio: [
        new RTCRtpCodecParameters({
          mimeType: "audio/opus",
          clockRate: 48_000,
          channels: 2,
          payloadType: 111,
          parameters: "minptime=10;useinbandfec=1;usedtx=1",
        }),
      ],
      video: [
        new RTCRtpCodecParameters({
          mimeType: "video/VP8",
          clockRate: 90_000,
          payloadType: 96,
          rtcpFeedback: [{ type: "nack" }, { type: "nack", parameter: "pli" }, { type: "goog-remb" }],
        }),
      ],
    },
    headerExtensions: {
      audio: [extension(sdesMid), extension(audioLevelIndication)],
      video: [extension(sdesMid), extension(sdesRTPStreamID)],
    },
  });
}

/**
 * Drops what comes on the channel for data: clients open one, on which nothing is meant for the server. The engine would fail at an odd
 * packet there, and end this process. It may listen there again after a client's offer, so this follows on each.
 */
export function ignoreData({ sctpTransport }: RTCPeerConnection): void {
  if (sctpTransport) sctpTransport.dtlsTransport.dataReceiver = () => {};
}

/** Tells a sender how many bits a second its pictures may take, in all their layers. */
export function tellRate(publisher: RTCPeerConnection, rate: number): void {
  const lanes = publisher.getTransceivers().filter(({ kind }) => kind === "video");
  const ssrcFeedbacks = lanes.flatMap(({ receiver }) => Object.keys(receiver.trackBySSRC).map(Number));
  const [lane] = lanes;
  if (!lane || ssrcFeedbacks.length === 0 || publisher.connectionState !== "connected") return;
  const feedback = new ReceiverEstimatedMaxBitrate({
    senderSsrc: lane.receiver.rtcpSsrc,
    mediaSsrc: 0,
    ssrcNum: ssrcFeedbacks.length,
    ssrcFeedbacks,
    ...rateOf(BigInt(Math.floor(rate))),
  });
  lane.receiver.dtlsTransport.sendRtcp([new RtcpPayloadSpecificFeedback({ feedback })]).catch(() => {});
}

/** A mantissa of 18 bits and its exponent. */
function rateOf(bitrate: bigint): { brExp: number; brMantissa: number; bitrate: bigint } {
  let brExp = 0;
  let mantissa = bitrate;
  while (mantissa > 0x3ffffn) {
    mantissa >>= 1n;
    brExp++;
  }
  return { brExp, brMantissa: Number(mantissa), bitrate };
}
