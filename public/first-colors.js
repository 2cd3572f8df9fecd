// The reader's colours lie in the library, which opens after the first paint: until then, those of the last visit
const { theme, rules } = JSON.parse(sessionStorage.getItem('colors') || '{}')
if (theme) {
  const system = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  document.documentElement.classList.add(theme === 'system' ? system : theme)
  const style = document.createElement('style')
  style.id = 'colors'
  style.textContent = rules
  document.head.append(style)
}
