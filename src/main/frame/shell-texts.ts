// The words of the dialogs and menus that the desktop shell draws itself.
import { DEFAULT_TEXTS, type ShellTexts } from "desktop-shell";
import type { Language } from "../../shared/strings";

/**
 * Braced names such as `{name}` are placeholders and must stay as they are in a translation, since
 * nothing in this module fills them in.
 */
const zhCN: ShellTexts = {
  cancel: "取消",
  chooseFolderTitle: "选择文件夹",
  chooseFileTitle: "选择文件",
  saveFileTitle: "另存为",
  choose: "选择",
  save: "保存",
  create: "创建",
  replace: "替换",
  replaceQuestion: "要替换“{name}”吗？",
  replaceDetail: "此文件夹中已有同名文件，替换后其内容将被覆盖。",
  newFolder: "新建文件夹",
  folderName: "文件夹名称",
  fileName: "名称",
  path: "路径",
  parentFolder: "上一级文件夹",
  places: "位置",
  contents: "内容",
  home: "主文件夹",
  documents: "文档",
  downloads: "下载",
  computer: "计算机",
  showHidden: "显示隐藏文件",
  allFiles: "所有文件",
  fileType: "文件类型",
  emptyFolder: "此文件夹中没有可显示的内容",
  notFound: "“{name}”不存在。",
  notAFolder: "“{name}”不是文件夹。",
  notAllowed: "你没有访问“{name}”的权限。",
  alreadyExists: "“{name}”已存在。",
  menuBar: "应用菜单",
  open: "打开",
  webPage: "网页",
  ok: "确定",
  siteSays: "{name} 显示",
  noMoreDialogs: "不再显示此类消息",
  leaveQuestion: "要离开 {name} 吗？",
  leaveDetail: "你所做的更改可能尚未保存。",
  leave: "离开",
  back: "后退",
  forward: "前进",
  reload: "重新加载",
  cut: "剪切",
  copy: "复制",
  paste: "粘贴",
  selectAll: "全选",
  openLink: "在新标签页中打开链接",
  copyLink: "复制链接地址",
  pageCrashed: "页面已崩溃。",
  browserEnded: "浏览器已停止运行。",
  pageGoneDetail: "重新加载页面即可继续。",
  downloadFailed: "无法下载“{name}”。",
};

/**
 * The Record type makes a language without a table a compile error. English takes the shell's own
 * default texts.
 */
const tables: Readonly<Record<Language, ShellTexts>> = { en: DEFAULT_TEXTS, "zh-CN": zhCN };

/**
 * Takes a language that has a table, so the setting "system" must be resolved to one before the
 * call. The table itself is returned, not a copy: a caller that changed it would change the texts
 * for everyone.
 */
export function shellTexts(language: Language): ShellTexts {
  return tables[language];
}
