// Remote machines reached over SSH.
import { Type } from "@sinclair/typebox";
import { FilePath, Id, list, orNull, request, text, variant, whole, YesNo } from "../schema";
import { type DirListing, type ImportableHosts, type ServersView, type ServerTest, SSH_ALIAS } from "../servers";

/**
 * Only the source of SSH_ALIAS is passed on, so a flag set on that expression has no effect here.
 */
const Alias = text(1, 255, SSH_ALIAS.source);
// Neither may begin with "-": both end up beside a command's options.
const HostName = text(1, 255, "^[^\\s-][^\\s]*$");
/**
 * An "@" is refused too, so a name cannot run into the host in a "user@host" form: "deploy-bot"
 * passes, "-l" and "a@b" do not.
 */
const UserName = text(1, 128, "^[^\\s@-][^\\s@]*$");

export const ServerSpecSchema = Type.Union([
  variant("alias", { alias: Alias }),
  variant("host", { host: HostName, port: whole(1, 65_535), user: orNull(UserName), identityFile: orNull(FilePath) }),
]);
/**
 * The unanchored "\\S" asks for one visible character anywhere, so " a " passes and "  " does not.
 * Adding and updating both spread this, so an update carries the whole name and spec and not just
 * the part that changed.
 */
const Server = { name: text(1, 80, "\\S"), spec: ServerSpecSchema };
const ServerId = { serverId: Id };

/**
 * An empty secret is a valid answer and stays distinct from "cancel".
 */
const PromptAnswerSchema = Type.Union([
  variant("accept", {}),
  variant("secret", { value: text(0, 10_000) }),
  variant("answers", { values: list(text(0, 10_000), 20) }),
  variant("cancel", {}),
]);

/**
 * The bounds of a list come as maximum, then minimum: "servers.import" takes 1 to 500 aliases.
 * "servers.answer" goes by the prompt's id alone and names no server.
 */
export const serverRequests = {
  "servers.refresh": request({}).answers<ServersView>(),
  "servers.importable": request({}).answers<ImportableHosts>(),
  "servers.add": request(Server).answers<{ serverId: string }>(),
  "servers.import": request({ aliases: list(Alias, 500, 1) }),
  "servers.update": request({ ...ServerId, ...Server }),
  "servers.remove": request(ServerId),
  "servers.test": request(ServerId).answers<ServerTest>(),
  "servers.connect": request(ServerId),
  "servers.disconnect": request(ServerId),
  "servers.listDir": request({ ...ServerId, path: orNull(FilePath) }).answers<DirListing>(),
  "servers.openConfig": request({ create: YesNo }).answers<{ kind: "missing"; file: string } | { kind: "opened" }>(),
  "servers.answer": request({ promptId: Id, answer: PromptAnswerSchema }),
  "servers.pickKey": request({}).answers<string | null>(),
};
