/*
 * Builds the `osascript` command for a menu bar icon that speaks the line protocol of
 * `startTrayHelper`. Once it has printed "ready", its script gets a notification when input
 * arrives, and has to ask for the next one each time. `read` keeps an unfinished line for later
 * and fills the menu from the last whole line only, since that one replaces those before it. Empty
 * data means that the input has ended, and terminates the helper. Opening the menu prints "click";
 * choosing an item prints its number.
 */
import { type Command, macScript } from '../system/programs.ts';
import type { TrayOptions } from '../types.ts';

// Input is delivered only while no menu is open, so the items never change under the pointer.
const TRAY = `ObjC.import('Cocoa');
  const input = $.NSFileHandle.fileHandleWithStandardInput;
  const print = (line) =>
    $.NSFileHandle.fileHandleWithStandardOutput.writeData($(line + '\\n').dataUsingEncoding($.NSUTF8StringEncoding));
  let unfinished = '';

  function fill(menu, nodes) {
    menu.removeAllItems;
    menu.autoenablesItems = false;
    for (const node of nodes) {
      if (node.isSeparator) {
        menu.addItem($.NSMenuItem.separatorItem);
        continue;
      }
      const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(node.label, 'choose:', '');
      item.target = delegate;
      item.tag = node.id;
      item.enabled = node.isEnabled;
      if (node.children.length > 0) item.submenu = fill($.NSMenu.alloc.init, node.children);
      menu.addItem(item);
    }
    return menu;
  }

  function read() {
    const data = input.availableData;
    if (Number(data.length) === 0) return $.NSApp.terminate(null);
    const lines = (unfinished + $.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding).js).split('\\n');
    unfinished = lines.pop();
    if (lines.length > 0) fill(status.menu, JSON.parse(lines.pop()));
    input.waitForDataInBackgroundAndNotify;
  }

  ObjC.registerSubclass({
    name: 'TrayDelegate',
    methods: {
      'choose:': { types: ['void', ['id']], implementation: (item) => print(String(item.tag)) },
      'menuWillOpen:': { types: ['void', ['id']], implementation: () => print('click') },
      'read:': { types: ['void', ['id']], implementation: read },
    },
  });
  const delegate = $.TrayDelegate.alloc.init;
  $.NSApplication.sharedApplication.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
  const status = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSVariableStatusItemLength);
  const image = $.NSImage.alloc.initWithContentsOfFile(request.iconPath);
  image.size = $.NSMakeSize(16, 16);
  status.button.image = image;
  status.button.toolTip = request.tooltip;
  status.menu = $.NSMenu.alloc.init;
  status.menu.delegate = delegate;
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    delegate, 'read:', $.NSFileHandleDataAvailableNotification, input);
  input.waitForDataInBackgroundAndNotify;
  print('ready');
  $.NSApp.run;`;

/**
 * The icon and tooltip are fixed when the helper starts; menus follow through its input.
 */
export function getTrayCommand({ iconPath, tooltip }: TrayOptions): Command {
  // The callbacks in the options cannot travel as JSON. They stay in this process, where
  // `startTrayHelper` calls them for the printed lines.
  return macScript(TRAY, { iconPath, tooltip });
}
