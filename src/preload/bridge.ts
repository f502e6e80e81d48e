// The window bridge: requests, and subscriptions that see a snapshot and then exactly the events after it.
import type { ShellPort } from "desktop-shell";
import {
  CHANNEL_EVENT,
  CHANNEL_REQUEST,
  CHANNEL_SUBSCRIBE,
  CHANNEL_UNSUBSCRIBE,
  type Response,
  type StreamMessage,
  type SubscribeReply,
  type WindowBridge,
} from "../shared/channels";

export function createBridge(port: Omit<ShellPort, "expose">): WindowBridge {
  return {
    platform: port.platform,

    request: (name, params) => port.request(CHANNEL_REQUEST, { name, params }) as Promise<Response>,

    async subscribe(stream, key, onUpdate) {
      // Below zero means that the snapshot has not come yet, so sequence numbers must not be
      // negative.
      let last = -1;
      const held: StreamMessage[] = [];
      const deliver = ({ seq, event }: StreamMessage) => {
        // Drops what the snapshot or an earlier event already covered. With a snapshot at 3, held
        // events 3 and 4 leave just 4.
        if (seq <= last) return;
        last = seq;
        onUpdate({ kind: "event", event });
      };

      // Listening begins before asking: events may overtake the snapshot.
      const stopListening = port.listen(CHANNEL_EVENT, (received) => {
        const message = received as StreamMessage;
        if (message.stream !== stream || message.key !== key) return;
        if (last < 0) held.push(message);
        else deliver(message);
      });

      // A refused request must not leave the listener behind, as the caller gets no function to
      // stop it.
      const reply = (await port.request(CHANNEL_SUBSCRIBE, { stream, key }).catch((error: unknown) => {
        stopListening();
        throw error;
      })) as SubscribeReply;
      // From here on events are delivered directly. The snapshot goes out first, then the held
      // events in the order they came.
      last = reply.seq;
      onUpdate({ kind: "snapshot", snapshot: reply.snapshot });
      for (const message of held.splice(0)) deliver(message);

      return () => {
        stopListening();
        port.send(CHANNEL_UNSUBSCRIBE, { stream, key });
      };
    },
  };
}
