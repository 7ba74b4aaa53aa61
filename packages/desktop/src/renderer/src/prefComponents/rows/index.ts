/**
 * The rows that settings are edited in. They serve any dialog with options, not only the preferences: a row owns no
 * setting, it shows the value it is given and tells each new one to `onChange`.
 *
 *     <SwitchItem :description="t('…')" :bool="options.toc" :on-change="(on) => { options.toc = on }" />
 *     <SelectItem :description="t('…')" :value="options.size" :options="SIZES" :on-change="setSize" />
 *     <TextBoxItem :description="t('…')" :input="options.title" :emit-time="0" :on-change="setTitle" />
 *
 * Everywhere: `description` is the label, `more` the address of a help page, `disable` locks the row. `CompoundItem`
 * puts rows under a heading. The styles are in every page.
 */
export { default as CompoundItem } from './compoundItem.vue'
export { default as FontTextBox } from './fontTextBox.vue'
export { default as LinkIcon } from './linkIcon.vue'
export { default as RangeItem } from './rangeItem.vue'
export { default as SelectItem } from './selectItem.vue'
export { default as Separator } from './separator.vue'
export { default as SwitchItem } from './switchItem.vue'
export { default as TextBoxItem } from './textBoxItem.vue'
