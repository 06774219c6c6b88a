#include "Dialog.h"

#include <FL/Fl.H>
#include <FL/Fl_Box.H>
#include <FL/Fl_Check_Button.H>
#include <FL/Fl_Choice.H>
#include <FL/Fl_Double_Window.H>
#include <FL/Fl_Int_Input.H>
#include <FL/Fl_Multiline_Output.H>
#include <FL/Fl_Return_Button.H>
#include <FL/Fl_Secret_Input.H>
#include <FL/Fl_Tabs.H>

#include <algorithm>

#include "TestConnection.h"

namespace setup {
namespace {

using namespace rynx;

// Sizes in pixels.
constexpr int kWidth = 600;
constexpr int kGap = 10;
constexpr int kRow = 30;  // of a field, with the space below it
constexpr int kLine = 25;
constexpr int kLabel = 200;
constexpr int kNarrow = 140;  // numbers, choices and buttons
constexpr int kMessage = 90;

constexpr std::pair<const char*, TPage> kSecurityPages[] = {{"SSL", pgSSL}, {"SSH", pgSSH}, {"HTTP", pgHTTP}};
constexpr char kAbout[] = "Quelta ODBC driver for MySQL and MariaDB\nVersion " DRIVER_VERSION;

// Of the tabs: the longest page decides, and those of security begin one row of tabs lower.
int TabsHeight() {
  const auto rows = [](TPage page) { return static_cast<int>(std::ranges::count(Fields(), page, &TField::Page)); };
  int most = std::max(rows(pgSource) + rows(pgGeneral), rows(pgAdvanced));
  for (const auto& [title, page] : kSecurityPages) most = std::max(most, rows(page) + 2);
  return kLine + 2 * kGap + most * kRow;
}

// FLTK's widgets belong to the group that is open when they are made.
class TDialog : public Fl_Double_Window {
 public:
  TDialog(TForm& form, const TDialogOptions& options);

  bool Run(const TDisplay& display);

  int handle(int event) override;

 private:
  struct TControl {
    const TField* Field;
    Fl_Widget* Widget;
    std::function<std::string()> Value;
  };

  void AddTabs(int height);
  static Fl_Group* BeginPage(const char* title);
  void AddFields(std::initializer_list<TPage> pages);
  TControl MakeControl(const TField& field, int y) const;
  template <class TButton, void (TDialog::*Action)()>
  Fl_Widget* AddButton(int x, const char* label);

  void ReadFields();
  void Test();
  void Confirm();
  void Cancel() { hide(); }
  void Say(const std::string& message, bool isTrouble);

  TForm& form_;
  const TDialogOptions& options_;
  std::vector<TControl> controls_;
  Fl_Multiline_Output* message_;
  Fl_Widget* ok_;
  std::string asked_;
  bool isConfirmed_ = false;
};

TDialog::TDialog(TForm& form, const TDialogOptions& options)
    : Fl_Double_Window(kWidth, TabsHeight() + kMessage + kLine + 4 * kGap, options.Title),
      form_(form),
      options_(options) {
  AddTabs(TabsHeight());
  message_ = new Fl_Multiline_Output(kGap, TabsHeight() + 2 * kGap, kWidth - 2 * kGap, kMessage);
  message_->box(FL_FLAT_BOX);
  message_->color(color());
  message_->wrap(1);
  message_->clear_visible_focus();
  AddButton<Fl_Button, &TDialog::Test>(kGap, "&Test Connection");
  ok_ = AddButton<Fl_Return_Button, &TDialog::Confirm>(kWidth - 2 * (kNarrow + kGap), "OK");
  AddButton<Fl_Button, &TDialog::Cancel>(kWidth - kNarrow - kGap, "Cancel");
  end();
  set_modal();
}

void TDialog::AddTabs(int height) {
  Fl_Tabs* const tabs = new Fl_Tabs(kGap, kGap, kWidth - 2 * kGap, height);
  BeginPage("General");
  AddFields({options_.IsDataSource ? pgSource : pgGeneral, pgGeneral});
  BeginPage("Advanced");
  AddFields({pgAdvanced});

  Fl_Group* const security = BeginPage("Security");
  new Fl_Tabs(security->x() + kGap, security->y() + kGap, security->w() - 2 * kGap, security->h() - 2 * kGap);
  for (const auto& [title, page] : kSecurityPages) {
    BeginPage(title);
    AddFields({page});
  }
  security->end();

  Fl_Group* const about = BeginPage("About");
  new Fl_Box(about->x(), about->y(), about->w(), about->h(), kAbout);
  tabs->end();
}

Fl_Group* TDialog::BeginPage(const char* title) {
  const Fl_Group& tabs = *Fl_Group::current();
  return new Fl_Group(tabs.x(), tabs.y() + kLine, tabs.w(), tabs.h() - kLine, title);
}

// Fills the page that is open, and ends it.
void TDialog::AddFields(std::initializer_list<TPage> pages) {
  Fl_Group& page = *Fl_Group::current();
  int y = page.y() + kGap;
  for (const TField& field : Fields()) {
    if (std::ranges::count(pages, field.Page) == 0) continue;
    controls_.push_back(MakeControl(field, y));
    controls_.back().Widget->copy_label((field.Kind == kkBoolean ? field.Label : field.Label + ": ").c_str());
    y += kRow;
  }
  page.end();
}

TDialog::TControl TDialog::MakeControl(const TField& field, int y) const {
  constexpr int kLeft = kLabel + 2 * kGap;
  constexpr int kWide = kWidth - kLeft - 3 * kGap;
  const std::string value = form_.Get(field);
  if (field.Kind == kkBoolean) {
    auto* const check = new Fl_Check_Button(kLeft - 2, y, kWide, kLine);
    check->value(value == WriteValue(true));
    return {&field, check, [check] { return WriteValue(check->value() != 0); }};
  }
  if (field.Kind == kkChoice) {
    auto* const choice = new Fl_Choice(kLeft, y, kNarrow, kLine);
    for (const std::string_view name : field.Choices) choice->add(std::string(name).c_str());
    choice->value(choice->find_index(value.c_str()));
    return {&field, choice, [choice] { return std::string(choice->text()); }};
  }
  Fl_Input* const input = field.Kind == kkPassword  ? new Fl_Secret_Input(kLeft, y, kWide, kLine)
                          : field.Kind == kkInteger ? new Fl_Int_Input(kLeft, y, kNarrow, kLine)
                                                    : new Fl_Input(kLeft, y, kWide, kLine);
  input->value(value.c_str());
  return {&field, input, [input] { return std::string(input->value()); }};
}

template <class TButton, void (TDialog::*Action)()>
Fl_Widget* TDialog::AddButton(int x, const char* label) {
  auto* const added = new TButton(x, h() - kLine - kGap, kNarrow, kLine, label);
  added->callback([](Fl_Widget* button, void*) {
    auto& dialog = static_cast<TDialog&>(*button->window());
    try {
      (dialog.*Action)();
    } catch (const std::exception& error) {
      dialog.Say(error.what(), true);
    }
  });
  return added;
}

bool TDialog::Run(const TDisplay& display) {
  const TField& name = FieldOf(propDSN);
  const TField& first = options_.IsDataSource && form_.Get(name).empty() ? name : form_.FirstToFill();
  show();
  std::ranges::find(controls_, &first, &TControl::Field)->Widget->take_focus();
  while (shown() && display.IsOpen()) Fl::wait(1);  // a display that goes while FLTK paints wakes nobody
  return isConfirmed_;
}

// A Return that no field takes comes here, before FLTK offers it as a shortcut: first to the group below the pointer,
// which would move to its next field.
int TDialog::handle(int event) {
  const bool isReturn = Fl::event_key() == FL_Enter || Fl::event_key() == FL_KP_Enter;
  return event == FL_KEYBOARD && isReturn ? ok_->handle(FL_SHORTCUT) : Fl_Double_Window::handle(event);
}

void TDialog::ReadFields() {
  for (const TControl& control : controls_) form_.Set(*control.Field, control.Value());
}

void TDialog::Test() {
  ReadFields();
  Say("Connecting...", false);
  Fl::flush();
  const TTestResult result = TestConnection(form_);
  Say(result.Message, !result.IsConnected);
}

void TDialog::Confirm() {
  ReadFields();
  const std::string question = options_.Question();
  if (std::exchange(asked_, question) != question && !question.empty()) return Say(question, true);
  options_.Accept();
  isConfirmed_ = true;
  hide();
}

void TDialog::Say(const std::string& message, bool isTrouble) {
  std::string text = message;
  std::erase(text, '\r');
  message_->value(text.c_str());
  message_->position(0);
  message_->textcolor(isTrouble ? FL_DARK_RED : FL_FOREGROUND_COLOR);
  message_->redraw();
}

}  // namespace

bool ShowDialog(const TDisplay& display, TForm& form, const TDialogOptions& options) {
  return display.IsOpen() && TDialog(form, options).Run(display);
}

}  // namespace setup
